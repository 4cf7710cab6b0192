/** What the readers of the different blocks have in common. */
import { h } from "../../../../design/elements.ts";

export interface Block {
  node: HTMLElement;
  /** The index of the first line after it. */
  end: number;
}

/** Draws the lines inside a quote or a list item as blocks of their own. */
export type DrawNested = (lines: string[]) => Node;

/** The index of the first line, from `start` on, that does not belong. */
export function endOfRun(
  lines: readonly string[],
  start: number,
  belongs: (line: string, index: number) => boolean,
): number {
  let end = start;
  while (end < lines.length && belongs(lines[end]!, end)) end++;
  return end;
}

/** The words with which a drawn block begins. */
export function firstText(block: Node): Text | null {
  const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) if ((texts.currentNode as Text).data.trim()) return texts.currentNode as Text;
  return null;
}

/** Text in which no mark is read. */
export function plainBlock(text: string): HTMLElement {
  return h("p", { class: "agent-md-plain" }, text);
}
