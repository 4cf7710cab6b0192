import { h } from "../../../../design/elements.ts";
import type { Block, DrawNested } from "./block.ts";
import { scanFence } from "./fences.ts";
import { inlineMarkdown } from "./inline.ts";
import { indentOf, isBlank, isFence, isIndented, isListItem, isOrdered, LIST_MARK } from "./line-kinds.ts";

interface Item {
  /** What follows the marker on its line. */
  text: string;
  under: string[];
}

const TASK_MARK = /^\[([ xX])\]\s+/;
/** A longer number is more than a list can count from. */
const FIRST_NUMBER = /^\s*(\d{1,9})[.)]/;

export function readList(lines: string[], start: number, drawNested: DrawNested): Block {
  const first = lines[start]!;
  const baseIndent = indentOf(first);
  const items: Item[] = [];
  let at = start;
  while (continuesList(lines, at)) {
    const line = lines[at]!;
    const opensItem = isListItem(line) && indentOf(line) <= baseIndent;
    if (opensItem) items.push({ text: line.replace(LIST_MARK, ""), under: [] });

    // Code is taken whole: cut at a blank or unindented line, its closing fence would turn the rest into code.
    const end = isFence(line.replace(LIST_MARK, "")) ? scanFence(lines, at).end : at + 1;
    items.at(-1)?.under.push(...lines.slice(opensItem ? at + 1 : at, end));
    at = end;
  }

  const node = isOrdered(first) ? numberedList(first) : h("ul");
  for (const item of items) node.append(itemNode(item, drawNested));
  return { node, end: at };
}

/** Steps with text or code between them are lists of one item each, so each counts on from the number written. */
function numberedList(first: string): HTMLElement {
  const start = Number(FIRST_NUMBER.exec(first)?.[1] ?? 1);
  const node = h("ol", { start: start !== 1 && start });
  // Room for the number, which stands to the left of the words.
  if (start > 9) node.style.paddingLeft = `${String(start).length + 2}ch`;
  return node;
}

function continuesList(lines: string[], at: number): boolean {
  const line = (isBlank(lines[at] ?? "") ? lines[at + 1] : lines[at]) ?? "";
  return isListItem(line) || isIndented(line);
}

function itemNode({ text, under }: Item, drawNested: DrawNested): HTMLElement {
  const task = TASK_MARK.exec(text);
  const words = text.slice(task?.[0].length);
  const content = under.every(isBlank) ? inlineMarkdown(words) : drawNested([words, ...movedLeft(under)]);
  if (!task) return h("li", {}, content);
  return h("li", { class: "agent-md-task" }, taskBox(task[1] !== " "), content);
}

/** All by the same amount, so that the shape inside the item survives. */
function movedLeft(lines: string[]): string[] {
  const indent = lines.reduce(
    (least, line) => (isBlank(line) ? least : Math.min(least, indentOf(line))),
    Number.POSITIVE_INFINITY,
  );
  return lines.map((line) => line.slice(indent));
}

/** The sheet draws the box. The character is for whoever copies the list or has it read aloud. */
function taskBox(done: boolean): HTMLElement {
  return h("span", { class: done ? "agent-md-box is-done" : "agent-md-box" }, done ? "☑ " : "☐ ");
}
