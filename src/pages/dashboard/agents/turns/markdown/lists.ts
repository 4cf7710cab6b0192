import { h } from "../../../../design/elements.ts";
import { type Block, type DrawNested, endOfRun, firstText } from "./block.ts";
import { scanFence } from "./fences.ts";
import { inlineMarkdown } from "./inline.ts";
import { indentOf, isBlank, isFence, isIndented, isListItem, isRule, LIST_MARK } from "./line-kinds.ts";

interface Item {
  /** What follows the marker on its line. */
  text: string;
  under: string[];
}

const TASK_MARK = /^\[([ xX])\]\s+/;
export function readList(lines: string[], start: number, drawNested: DrawNested): Block {
  const first = lines[start]!;
  const baseIndent = indentOf(first);
  const items: Item[] = [];
  let at = start;
  while (true) {
    const next = endOfRun(lines, at, isBlank);
    const line = lines[next] ?? "";
    const isItem = isListItem(line);
    const opensItem = isItem && indentOf(line) <= baseIndent;
    // Steps and points under each other are two lists, as are points with another mark.
    if (opensItem ? isRule(line) || markOf(line) !== markOf(first) : !isItem && !isIndented(line)) break;
    if (opensItem) items.push({ text: line.replace(LIST_MARK, ""), under: [] });

    // Code is taken whole: cut at a blank or unindented line, its closing fence would turn the rest into code.
    const end = isFence(line.replace(LIST_MARK, "")) ? scanFence(lines, next).end : next + 1;
    items.at(-1)?.under.push(...lines.slice(opensItem ? next + 1 : at, end));
    at = end;
  }

  const number = LIST_MARK.exec(first)?.[1];
  const node = number ? numberedList(Number(number)) : h("ul", { dir: "auto" });
  for (const item of items) node.append(itemNode(item, drawNested));
  return { node, end: at };
}

const markOf = (line: string) => LIST_MARK.exec(line)?.[0].trim().at(-1);

/** Steps with text or code between them are lists of one item each, so each counts on from the number written. */
function numberedList(start: number): HTMLElement {
  const node = h("ol", { dir: "auto", start: start !== 1 && start });
  // Room for the number, which stands before the words.
  if (start > 9) node.style.paddingInlineStart = `${String(start).length + 2}ch`;
  return node;
}

function itemNode({ text, under }: Item, drawNested: DrawNested): HTMLElement {
  const task = TASK_MARK.exec(text);
  const words = text.slice(task?.[0].length);
  const item = h(
    "li",
    {},
    under.every(isBlank) ? inlineMarkdown(words) : drawNested([words, ...movedLeft(under)]),
  );
  return task ? asTask(item, task[1] !== " ") : item;
}

/** For a drawn item: if its words begin with a mark such as "[x]", a box takes the mark's place. */
export function taskItem(item: HTMLElement): HTMLElement {
  const words = firstText(item);
  const task = TASK_MARK.exec(words?.data ?? "");
  if (!words || !task) return item;
  words.data = words.data.slice(task[0].length);
  return asTask(item, task[1] !== " ");
}

function asTask(item: HTMLElement, done: boolean): HTMLElement {
  item.classList.add("agent-md-task");
  item.prepend(taskBox(done));
  return item;
}

/** Moves all lines by the same amount, so that the shape inside the item survives. */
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
