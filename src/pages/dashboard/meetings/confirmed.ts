import { dialog } from "../../design/dialog.ts";

/** Closing the question in any other way is a no. */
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
