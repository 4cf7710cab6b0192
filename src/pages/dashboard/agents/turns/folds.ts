import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { ownState } from "../model/own-state.ts";

/** Bubbles up from whatever the reader has just opened or shut. */
export const FOLD_TOGGLED = "agent-fold-toggled";

interface Fold {
  /** The reader's choice to open or shut the fold is kept under this key. */
  key: string;
  className: string;
  summary: (Node | string)[];
  /** Built at the first opening: a long chat has hundreds of folds, and most stay shut. */
  body?: () => Node;
  openAtFirst?: boolean;
}

export const folds = ownState(() => ({
  /** Folds that the user opened or shut by hand. */
  open: new Map<string, boolean>(),
}));

/** A line that opens in place. */
export function fold({ key, className, summary, body, openAtFirst = false }: Fold): HTMLDetailsElement {
  const head = h("summary", { click: toggle }, ...summary, foldChevron());
  const details = h("details", { class: `agent-fold ${className}` }, head);
  setOpen(folds.open.get(key) ?? openAtFirst);
  return details;

  function setOpen(open: boolean): void {
    if (open && body && !head.nextSibling) details.append(body());
    details.open = open;
  }

  // The fold is toggled here, because the browser's `toggle` event comes late and also fires for changes made by code.
  function toggle(event: Event): void {
    event.preventDefault();
    setOpen(!details.open);
    folds.open.set(key, details.open);
    announceToggle(details);
  }
}

export function announceToggle(row: HTMLElement): void {
  row.dispatchEvent(new Event(FOLD_TOGGLED, { bubbles: true }));
}

export function foldChevron(): Element {
  return iconElement("chevron-right", 12, "agent-fold-chevron");
}
