/** A text field tells nothing of where its letters lie, so they are measured in an unseen copy that lies over it. */
import { h } from "../../../../design/elements.ts";

export function mirrorElement(...content: (Node | string)[]): HTMLElement {
  return h("div", { class: "agent-composer__mirror", "aria-hidden": "true" }, ...content);
}

/** For each stretch of the box's text, its rows in the window. */
export function rowsOf(box: HTMLTextAreaElement, stretches: [start: number, end: number][]): DOMRect[][] {
  const text = new Text(box.value);
  const mirror = mirrorElement(text, "\u200b");
  box.before(mirror);
  mirror.scrollTop = box.scrollTop;
  const rows = stretches.map(([start, end]) => {
    const range = new Range();
    range.setStart(text, start);
    range.setEnd(text, end);
    return [...range.getClientRects()];
  });
  mirror.remove();
  return rows;
}

/** Scrolls the caret into view. The browser does that only for its own edits. */
export function showCaret(box: HTMLTextAreaElement): void {
  const caret = h("span", {}, "\u200b");
  const mirror = mirrorElement(box.value.slice(0, box.selectionEnd), caret);
  box.before(mirror);
  const { top, bottom } = caret.getBoundingClientRect();
  const start = mirror.getBoundingClientRect().top;
  mirror.remove();
  box.scrollTop = Math.min(top - start, Math.max(box.scrollTop, bottom - start - box.clientHeight));
}
