import { copyButtonElement } from "../../../design/copy-button.ts";
import { describe } from "../../../design/elements.ts";
import { onPress } from "../../../design/icon-button.ts";
import { copyText } from "../../../shared/clipboard.ts";

const COPIED_MS = 1400;

/** The conversation's Copy buttons. `text` is asked for at the click, and the button shows how that went. */
export function copyButton(
  label: string,
  text: (button: HTMLElement) => string | Promise<string>,
): HTMLButtonElement {
  const button = copyButtonElement({ tip: label });
  let reset = 0;
  const rest = () => {
    clearTimeout(reset);
    button.classList.remove("is-done");
    describe(button, label);
  };

  onPress(button, async () => {
    rest();
    if (!(await copyText(await text(button)))) return describe(button, "Could not copy. Try again.");
    button.classList.add("is-done");
    describe(button, "Copied");
    reset = window.setTimeout(rest, COPIED_MS);
  });
  return button;
}
