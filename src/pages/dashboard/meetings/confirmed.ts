import { dialog } from "../../design/dialog.ts";

/** Asks the user a yes-or-no question. Closing it in any other way means no. */
export function confirmed({
  title,
  text,
  yes,
  no,
}: Record<"title" | "text" | "yes" | "no", string>): Promise<boolean> {
  return new Promise((resolve) => {
    dialog.open({
      kind: "alert",
      title,
      text,
      buttons: [
        { label: yes, danger: true, act: () => resolve(true) },
        { label: no, primary: true, default: true, cancel: true },
      ],
      onClose: () => resolve(false),
    });
  });
}
