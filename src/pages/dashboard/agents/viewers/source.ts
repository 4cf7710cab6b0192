/** A file as numbered lines, and its changes against the last commit. */

import type { PreviewFile } from "../../../../common/contract/records/preview.ts";
import { type DiffLine, lineNumber, parseDiff } from "../../../../common/rules/preview/diff-layout.ts";
import { extension } from "../../../../common/rules/preview/file-kinds.ts";
import { h } from "../../../design/elements.ts";
import { countLabel, sizeLabel } from "../../../shared/formats.ts";
import type { TabView } from "../model/preview/tabs.ts";
import {
  colourLines,
  diffRow,
  drawChunks,
  inChunks,
  lineRow,
  linesNode,
  runsByLine,
} from "../turns/changes/code-lines.ts";
import { changeNote } from "../turns/changes/file-marks.ts";
import { type CodeRun, languageForPath } from "../turns/markdown/code-tokens.ts";
import { fileKind, metaLine, type OpenFile, scrollArea, whenShown } from "./file-tab.ts";

export const sourceTab = fileKind({
  views: ({ diff, missing }): Record<string, string> =>
    diff ? { diff: "Changes", source: missing ? "Deleted file" : "File" } : {},
  draw: linesView,
});

/** The changes in the view "diff", and the text in any other. */
export function linesView(open: OpenFile): TabView {
  const body = open.view === "diff" ? scrollArea(open.tab.label, diffNode(open)) : sourceArea(open);
  open.line = 0;
  const target = body.querySelector(".is-target");
  if (target) whenShown(body, () => target.scrollIntoView({ block: "center", inline: "start" }));
  return { body, meta: textMeta(open) };
}

export function textMeta({ file: { missing, size, kind, path, content = "" } }: OpenFile): string {
  const hasLines = !missing && ["markdown", "code", "text"].includes(kind);
  return metaLine(
    missing ? "deleted" : sizeLabel(size),
    hasLines && countLabel(content.replace(/\n$/, "").split("\n").length, "line"),
    (kind === "code" ? extension(path) : kind).toUpperCase(),
  );
}

/** What the rows of each text on show are drawn from. */
const texts = new WeakMap<HTMLElement, { lines: CodeRun[][] }>();

/**
 * The next version of a file changes only the rows from the first new one on, so a log that grows every second can be
 * scrolled, selected and copied.
 */
function sourceArea({ file, line, shown, tab }: OpenFile): HTMLElement {
  const lines = linesOf(file);
  const before = shown.body as HTMLElement;
  const last = line ? undefined : texts.get(before);
  const area = last ? before : scrollArea(tab.label, linesNode(0, []));
  area.querySelector(".is-target")?.classList.remove("is-target");
  const text = last ?? { lines: [] };
  const changed = lines.findIndex((runs, at) => !isSameLine(runs, text.lines[at]));
  // A row that is drawn when it comes into sight takes its line from here. Its own would keep a whole version in memory.
  text.lines = lines;
  texts.set(area, text);
  const rowOf = (at: number) => marked(lineRow([at + 1], text.lines[at]!.map(inSteps)), at + 1 === line);
  const rows = area.firstElementChild as HTMLElement;
  rows.style.setProperty("--digits", `${String(lines.length).length}`);
  drawChunks(rows, rowOf, { from: changed < 0 ? lines.length : changed, to: lines.length }, line - 1);
  return area;
}

const isSameLine = (runs: CodeRun[], last: CodeRun[] | undefined) =>
  runs.length === last?.length &&
  runs.every(({ kind, text }, at) => kind === last[at]!.kind && text === last[at]!.text);

function linesOf({ content = "", path, missing, diff }: PreviewFile): CodeRun[][] {
  // All that is left of a deleted file is in its diff.
  const text = missing
    ? parseDiff(diff)
        .flatMap(({ lines }) => lines.map(({ s }) => s))
        .join("\n")
    : content;
  return runsByLine(text.replace(/^\uFEFF/, "").replaceAll("\r\n", "\n"), languageForPath(path));
}

/** A progress bar writes over itself. Its steps lie below each other, but are one line, as grep and sed count. */
const inSteps = ({ kind, text }: CodeRun): CodeRun => ({ kind, text: text.replaceAll("\r", "\n") });

function diffNode({ file: { diff, path }, line }: OpenFile): HTMLElement {
  const hunks = parseDiff(diff);
  if (hunks.length === 0) return changeNote("This change has no lines to show.");
  const headers = diff.match(/^@@ .*/gm) ?? [];
  const all = hunks.flatMap(({ lines }) => lines);
  const target = line > 0 ? all.find(({ n = 0 }) => n >= line) : undefined;
  const rows = hunks.flatMap(({ lines }, at) => {
    const colours = colourLines(lines, languageForPath(path));
    const rowOf = (one: DiffLine) => marked(diffRow(one, colours, [one.o, one.n]), one === target);
    return [
      h("div", { class: "agent-viewer-hunk" }, headers[at]),
      ...inChunks(lines, rowOf, lines.indexOf(target!)),
    ];
  });
  return linesNode(Math.max(lineNumber(all.at(-1)!), all.findLast(({ o }) => o)?.o ?? 0), rows);
}

function marked(row: HTMLElement, isTarget: boolean): HTMLElement {
  row.classList.toggle("is-target", isTarget);
  return row;
}
