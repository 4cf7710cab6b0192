/** What one edit of an agent changed, kept small: a chat holds hundreds, and the whole change is in the file. */
import type { EditDiff } from "../../contract/records/chat-message.ts";
import { type Fields, fieldsOf, listOf, recordsOf, textOf } from "../loose-json.ts";

type FileDiff = EditDiff["files"][number];
type Hunk = FileDiff["hunks"][number];

/** Unchanged lines on each side of a change. */
const CONTEXT = 2;
const MAX_LINES_PER_FILE = 24;
const MAX_FILES = 8;
const MAX_MORE_PATHS = 2000;
/** A minified line can be a whole file. */
const MAX_LINE_CHARS = 300;
const MAX_PATH_CHARS = 1000;

/** From the `tool_use_result` of Claude's Edit, MultiEdit or Write; null when it carries no change. */
export function fromClaudeResult(value: unknown): EditDiff | null {
  const result = fieldsOf(value);
  const path = textOf(result.filePath || result.file_path);
  if (!path) return null;
  if (result.type === "create" && typeof result.content === "string") {
    return { files: [compactFile(path, "add", [wholeText("add", result.content)])], moreFiles: 0 };
  }
  const file = compactFile(path, "update", recordsOf(result.structuredPatch).map(hunkOf));
  return file.added + file.removed > 0 ? { files: [file], moreFiles: 0 } : null;
}

/** From the `changes` of a file change of Codex's; null when none of them carries its text. */
export function fromCodexChanges(changes: unknown): EditDiff | null {
  const files = recordsOf(changes).flatMap(({ path, kind, diff }) => {
    if (typeof diff !== "string") return [];
    const { type = kind, move_path } = fieldsOf(kind);
    if (type === "add" || type === "delete") return compactFile(textOf(path), type, [wholeText(type, diff)]);
    const file = compactFile(textOf(move_path || path), "update", parseUnifiedDiff(diff));
    return file.added + file.removed > 0 ? file : [];
  });
  if (files.length === 0) return null;
  const rest = files.slice(MAX_FILES).map(({ path }) => path);
  return { files: files.slice(0, MAX_FILES), moreFiles: rest.length, ...morePathsOf(rest) };
}

/** From what one of OpenCode's calls was given and the `metadata` of its outcome; null when they tell of no change. */
export function fromOpencodeResult(value: unknown): EditDiff | null {
  const { filePath, content, exists, diff } = fieldsOf(value);
  const isNew = exists === false;
  return filePath
    ? fromCodexChanges([{ path: filePath, kind: isNew ? "add" : "update", diff: isNew ? content : diff }])
    : null;
}

/** Checks and caps an edit again: chat files pass between versions of the app, and can be edited by hand. */
export function sanitize(value: unknown): EditDiff | null {
  const edit = fieldsOf(value);
  const files = recordsOf(listOf(edit.files).slice(0, MAX_FILES))
    .filter((file) => typeof file.path === "string" && file.path)
    .map(
      (file): FileDiff => ({
        path: textOf(file.path).slice(0, MAX_PATH_CHARS),
        kind: file.kind === "add" || file.kind === "delete" ? file.kind : "update",
        added: wholeNumber(file.added),
        removed: wholeNumber(file.removed),
        hunks: withinBudget(recordsOf(file.hunks).map(hunkOf)),
        more: wholeNumber(file.more),
      }),
    );
  if (files.length === 0) return null;
  return { files, moreFiles: wholeNumber(edit.moreFiles), ...morePathsOf(listOf(edit.morePaths)) };
}

function morePathsOf(paths: readonly unknown[]): Pick<EditDiff, "morePaths"> {
  const morePaths = paths.slice(0, MAX_MORE_PATHS).map((path) => textOf(path).slice(0, MAX_PATH_CHARS));
  return morePaths.length > 0 ? { morePaths } : {};
}

function hunkOf(given: Fields): Hunk {
  return {
    oldStart: wholeNumber(given.oldStart),
    newStart: wholeNumber(given.newStart),
    lines: listOf(given.lines)
      .map(textOf)
      .filter((line) => /^[ +-]/.test(line)),
  };
}

function wholeText(kind: "add" | "delete", text: string): Hunk {
  const lines = text.split("\n");
  if (lines.at(-1) === "") lines.pop();
  return kind === "add"
    ? { oldStart: 0, newStart: 1, lines: lines.map((line) => `+${line}`) }
    : { oldStart: 1, newStart: 0, lines: lines.map((line) => `-${line}`) };
}

function parseUnifiedDiff(diff: string): Hunk[] {
  const hunks: Hunk[] = [];
  for (const line of diff.split("\n")) {
    const [, oldStart, newStart] = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(line) ?? [];
    if (oldStart) hunks.push({ oldStart: Number(oldStart), newStart: Number(newStart), lines: [] });
    else if (/^([ +-]|$)/.test(line)) hunks.at(-1)?.lines.push(line || " ");
  }
  // What follows the last line feed is no line of the file.
  for (const { lines } of hunks) while (lines.at(-1) === " ") lines.pop();
  return hunks;
}

function compactFile(path: string, kind: FileDiff["kind"], whole: Hunk[]): FileDiff {
  const hunks = withinBudget(whole.flatMap(runsOf));
  const added = count(whole, "+");
  const removed = count(whole, "-");
  return { path, kind, added, removed, hunks, more: added + removed - count(hunks, "+") - count(hunks, "-") };
}

/** The changes of a hunk with their context. A hunk that loses its middle becomes two, each with its own numbers. */
function runsOf({ oldStart, newStart, lines }: Hunk): Hunk[] {
  const runs: Hunk[] = [];
  let run: Hunk | undefined;
  for (const [at, line] of lines.entries()) {
    const around = lines.slice(Math.max(0, at - CONTEXT), at + CONTEXT + 1);
    if (around.every((near) => near.startsWith(" "))) run = undefined;
    else if (run) run.lines.push(line);
    else {
      run = { oldStart, newStart, lines: [line] };
      runs.push(run);
    }
    if (!line.startsWith("+")) oldStart++;
    if (!line.startsWith("-")) newStart++;
  }
  return runs;
}

function withinBudget(hunks: Hunk[]): Hunk[] {
  let left = MAX_LINES_PER_FILE;
  return hunks.flatMap((hunk) => {
    const lines = hunk.lines.slice(0, left).map((line) => line.slice(0, MAX_LINE_CHARS));
    left -= lines.length;
    return lines.length > 0 ? [{ ...hunk, lines }] : [];
  });
}

function count(hunks: Hunk[], sign: "+" | "-"): number {
  return hunks.flatMap((hunk) => hunk.lines).filter((line) => line.startsWith(sign)).length;
}

function wholeNumber(value: unknown): number {
  const number = Number(textOf(value));
  return Number.isFinite(number) && number > 0 ? Math.trunc(number) : 0;
}
