/** "+12 -3" at the end of a line. */
import { h } from "../../../../design/elements.ts";

export interface LineChanges {
  added: number;
  removed: number;
}

export function changeNumbers(): HTMLElement {
  return h("span", { class: "agent-nav-meta agent-tree-diff" });
}

/** Returns the words that it shows, which are empty when nothing changed. */
export function paintChangeNumbers(numbers: HTMLElement, changes: LineChanges | null): string {
  const { added = 0, removed = 0 } = changes ?? {};
  numbers.replaceChildren();
  if (added + removed === 0) return "";
  numbers.title = `${added} lines added, ${removed} removed`;
  numbers.append(
    h("span", { class: "agent-tree-diff-add" }, `+${shortCount(added)}`),
    " ",
    h("span", { class: "agent-tree-diff-del" }, `-${shortCount(removed)}`),
  );
  return numbers.textContent;
}

function shortCount(count: number): string {
  return count < 1000 ? String(count) : `${Number((count / 1000).toFixed(1))}k`;
}
