import { h } from "../../../../design/elements.ts";
import { state } from "../../shell/state.ts";
import { copyButton } from "../copy-button.ts";
import { announceToggle } from "../folds.ts";
import { iconButton, onPress, setLabel } from "../icon-button.ts";
import { type CodeRun, codeTokens } from "./code-tokens.ts";

const TAB_COLUMNS = 4;

/** `language` is the fence word as it was written. */
export function codeBlockNode(code: string, language: string): HTMLElement {
  const rows = runsByLine(codeTokens(code, language)).map(rowNode);
  const pre = h("pre", { "data-language": language || null }, ...rows);
  const copy = copyButton("Copy code", (button) => codeOf(button).textContent);
  return framedBlock(language, [wrapSwitch(code, language), copy], pre);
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
function runsByLine(runs: CodeRun[]): CodeRun[][] {
  const lines: CodeRun[][] = [[]];
  for (const { kind, text } of runs) {
    for (const piece of text.match(/[^\n]*\n|[^\n]+/g) ?? []) {
      lines.at(-1)?.push({ kind, text: piece });
      if (piece.endsWith("\n")) lines.push([]);
    }
  }
  return lines;
}

/** A row knows its indent, so that what wraps of it can continue further in. */
function rowNode(runs: CodeRun[]): HTMLElement {
  const row = h("span", { class: "t-ln" });
  const lead = /^[ \t]*/.exec(runs[0]?.text ?? "")![0];
  if (lead) row.style.setProperty("--indent", String(lead.replaceAll("\t", " ".repeat(TAB_COLUMNS)).length));

  // The hanging indent shifts the tab stops, so leading tabs get a box with stops of its own.
  const tabs = lead.includes("\t") ? lead : "";
  if (tabs) row.append(h("span", { class: "agent-code-tabs" }, tabs));
  for (const [index, run] of runs.entries()) {
    const text = index === 0 ? run.text.slice(tabs.length) : run.text;
    if (text) row.append(run.kind ? h("span", { class: `agent-tok-${run.kind}` }, text) : text);
  }
  return row;
}

/** The sheet wraps the block for as long as this is pressed. */
function wrapSwitch(code: string, language: string): HTMLElement {
  const button = iconButton("wrap", "");
  const paint = (wraps: boolean) => {
    button.ariaPressed = String(wraps);
    setLabel(button, wraps ? "Show long lines on one row" : "Wrap long lines");
  };
  paint(unwrappedAs(blockKey(code, language)).length === 0);

  onPress(button, () => {
    const { textContent, dataset } = codeOf(button);
    const key = blockKey(textContent, dataset.language ?? "");
    const wraps = button.ariaPressed === "false";
    if (wraps) for (const earlier of unwrappedAs(key)) state.unwrappedCode.delete(earlier);
    else state.unwrappedCode.add(key);
    paint(wraps);
    announceToggle(frameOf(button));
  });
  return button;
}

function blockKey(code: string, language: string): string {
  return `${language}\n${code}`;
}

/** A block that was switched while it was still being written is known by its beginning. */
function unwrappedAs(key: string): string[] {
  return [...state.unwrappedCode].filter((chosen) => key.startsWith(chosen));
}
