import { h } from "./elements.ts";
import { iconElement, inlineIconElement } from "./icons.ts";
import { classNames } from "./markup-text.ts";
import { after } from "./motion.ts";

interface CopyButtonOptions {
  tip?: string;
  small?: boolean;
}

const CONFIRMATION_MS = 1600;

const confirming = new WeakMap<HTMLElement, { timer: number; tip: string | undefined }>();

export function copyButtonElement({ tip = "Copy", small = true }: CopyButtonOptions = {}): HTMLButtonElement {
  const classes = classNames("t-icon-btn", small && "t-icon-btn--sm", "t-copy");
  return h(
    "button",
    { type: "button", class: classes, "data-tip": tip, "aria-label": tip },
    iconElement("copy", 14, "t-copy__glyph"),
    inlineIconElement("check", 14, "t-copy__check"),
  );
}

export const copyButton = (options?: CopyButtonOptions): string => copyButtonElement(options).outerHTML;

/**
 * Copies the text, and shows on the button that it was copied. If the clipboard refuses, the button doesn't
 * change. A page that copies in another way calls this after its own copy has succeeded, without a text.
 */
export async function copyConfirm(button: HTMLElement, text?: string): Promise<void> {
  if (text !== undefined && !(await writeClipboard(text))) return;
  const earlier = confirming.get(button);
  clearTimeout(earlier?.timer);
  const tip = earlier ? earlier.tip : button.dataset.tip;
  const timer = after(CONFIRMATION_MS, () => {
    confirming.delete(button);
    button.classList.remove("is-done");
    if (tip === undefined) delete button.dataset.tip;
    else button.dataset.tip = tip;
  });
  confirming.set(button, { timer, tip });
  button.classList.add("is-done");
  button.dataset.tip = "Copied";
}

export async function writeClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}
