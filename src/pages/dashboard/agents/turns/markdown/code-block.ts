import { describe, h } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { classNames } from "../../../../design/markup-text.ts";
import { ownState } from "../../model/own-state.ts";
import { copyButton } from "../copy-button.ts";
import { announceToggle } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";
import { type CodeRun, codeTokens } from "./code-tokens.ts";

const TAB_COLUMNS = 4;
const HANG_COLUMNS = 2;
const ROW_LOOKS: Partial<Record<CodeRun["kind"], string>> = { add: "is-added", del: "is-removed" };
const CODE = ".agent-md-code";

export type CodeLine = CodeRun[];

const codeBlocks = ownState(() => ({
  /** Code blocks switched to one row per line, each as its fence word, a line feed and its code. */
  unwrapped: new Set<string>(),
  /** The block among them that is still being written. */
  growing: null as string | null,
}));

/**
 * `language` is the fence word as it was written. The code is one plain text until `colourCode` lays it into rows.
 * `isGrowing`: more of it is still to come.
 */
export function codeBlockNode(code: string, language: string, isGrowing = false): HTMLElement {
  const pre = h("pre", { class: "agent-md-code", "data-language": language || null }, code);
  const copy = copyButton("Copy code", (button) => codeOf(button).textContent);
  return framedBlock(language, [wrapSwitch(blockKey(code, language), isGrowing), copy], pre);
}

export function colourCode(pre: HTMLElement): void {
  pre.replaceChildren(...codeLines(pre.textContent, pre.dataset.language ?? "").map(codeRow));
}

export function isCode(node: Node): node is HTMLPreElement {
  return node instanceof HTMLPreElement && node.matches(CODE);
}

export function codeIn(root: Element | DocumentFragment): HTMLElement[] {
  return isCode(root) ? [root] : [...root.querySelectorAll<HTMLElement>(CODE)];
}

/** The frame and header bar that code and tables share. */
export function framedBlock(title: string, buttons: HTMLElement[], content: HTMLElement): HTMLElement {
  const head = h("div", { class: "t-code__head" }, h("span", {}, title || null), ...buttons);
  return h("div", { class: "t-code agent-md-frame" }, head, content);
}

export function frameOf(button: HTMLElement): HTMLElement {
  return button.closest(".agent-md-frame")!;
}

function codeOf(button: HTMLElement): HTMLElement {
  return frameOf(button).querySelector("pre")!;
}

/** Each line keeps its line feed, so that the rows' text is the code, blank lines and all. */
export function codeLines(code: string, language: string): CodeLine[] {
  const lines: CodeLine[] = [[]];
  for (const { kind, text } of codeTokens(code, language)) {
    for (const piece of text.includes("\n") ? text.split(/(?<=\n)/) : [text]) {
      if (piece) lines.at(-1)?.push({ kind, text: piece });
      if (piece.endsWith("\n")) lines.push([]);
    }
  }
  return lines;
}

export function sameLine(one: CodeLine | undefined, other: CodeLine | undefined): boolean {
  if (!one || one.length !== other?.length) return false;
  return one.every(({ kind, text }, index) => kind === other[index]?.kind && text === other[index].text);
}

export function codeRow(runs: CodeLine): HTMLElement {
  const row = h("span", { class: classNames("t-ln", ROW_LOOKS[runs[0]?.kind ?? ""]) });
  const hang = hangOf(runs.map(({ text }) => text).join(""));
  if (hang > HANG_COLUMNS) row.style.setProperty("--hang", String(hang));
  for (const { kind, text } of runs)
    row.append(kind ? h("span", { class: `agent-tok-${kind}` }, text) : text);
  return lightenText(row);
}

/** The column at which a wrapped line continues: further in than it began, so that it never looks like a new one. */
function hangOf(line: string): number {
  const indent = /^[ \t]*/.exec(line)![0].replaceAll("\t", " ".repeat(TAB_COLUMNS)).length;
  const hang = indent + HANG_COLUMNS;
  // Tab stops are counted from this column, so it has to be one of them.
  return line.includes("\t") ? Math.ceil(hang / TAB_COLUMNS) * TAB_COLUMNS : hang;
}

/** The sheet wraps the block for as long as this is pressed. */
function wrapSwitch(drawnKey: string, isGrowing: boolean): HTMLElement {
  const { unwrapped } = codeBlocks;
  const button = iconButton("wrap", "");
  const paint = (wraps: boolean) => {
    button.ariaPressed = String(wraps);
    describe(button, wraps ? "Show long lines on one row" : "Wrap long lines");
  };
  if (codeBlocks.growing !== null && drawnKey.startsWith(codeBlocks.growing)) {
    unwrapped.delete(codeBlocks.growing);
    unwrapped.add(drawnKey);
    codeBlocks.growing = isGrowing ? drawnKey : null;
  }
  paint(!unwrapped.has(drawnKey));

  onPress(button, () => {
    const { textContent, dataset } = codeOf(button);
    const key = blockKey(textContent, dataset.language ?? "");
    const wraps = button.ariaPressed === "false";
    if (wraps) unwrapped.delete(key);
    else unwrapped.add(key);
    codeBlocks.growing = isGrowing && !wraps ? key : null;
    paint(wraps);
    announceToggle(frameOf(button));
  });
  return button;
}

function blockKey(code: string, language: string): string {
  return `${language}\n${code}`;
}
