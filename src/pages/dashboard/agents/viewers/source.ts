/** A file as numbered lines, and its changes against the last commit. */

import { type DiffLine, lineNumber, parseDiff } from "../../../../common/rules/preview/diff-layout.ts";
import { extension } from "../../../../common/rules/preview/file-kinds.ts";
import { h } from "../../../design/elements.ts";
import { countLabel, sizeLabel } from "../../../shared/formats.ts";
import type { TabView } from "../model/preview/tabs.ts";
import {
  colourLines,
  diffRow,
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
  const body = scrollArea(open.tab.label, open.view === "diff" ? diffNode(open) : sourceNode(open));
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

function sourceNode({ file: { content = "", path, missing, diff }, line }: OpenFile): HTMLElement {
  // All that is left of a deleted file is in its diff.
  const text = missing
    ? parseDiff(diff)
        .flatMap(({ lines }) => lines.map(({ s }) => s))
        .join("\n")
    : content;
  const lines = runsByLine(text.replace(/^\uFEFF/, "").replaceAll("\r\n", "\n"), languageForPath(path));
  const rowOf = (runs: CodeRun[], at: number) =>
    marked(lineRow([at + 1], runs.map(inSteps)), at + 1 === line);
  const rows = inChunks(lines, rowOf, line - 1);
  return linesNode(lines.length, rows);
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
