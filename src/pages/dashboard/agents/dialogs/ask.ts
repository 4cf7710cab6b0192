import { dialog } from "../../../design/dialog.ts";

/** A question whose Return goes ahead. `act` runs when the dialog has closed. */
export function askFirst(
  title: string,
  text: string,
  { label, act }: { label: string; act(): unknown },
): void {
  const { close } = dialog.open({
    kind: "alert",
    title,
    text,
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true },
      {
        label,
        primary: true,
        default: true,
        act() {
          close();
          void act();
        },
      },
    ],
  });
}
