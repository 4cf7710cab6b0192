/**
 * What an answer's own editing tools say that they wrote. Another chat may work in the same folder, and neither a
 * command nor a file's time proves whose a change is.
 */
import { relative } from "node:path";
import type { ChatMessage, ToolMessage } from "../../../common/contract/records/chat-message.ts";
import type { RecordedFile } from "../../../common/contract/records/turn-changes.ts";
import { writtenPaths } from "../../../common/rules/chats/edited-paths.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { isInside } from "../../projects/index.ts";
import { absolutePath } from "./repositories.ts";

/** How much of a line is compared. Reported edits cut long lines, but none as short as this. */
const COMPARED_CHARS = 100;

export interface OwnEdits {
  /** Real paths. */
  paths: Set<string>;
  /** The files of the edits that came with their lines, by real path. */
  reported: Map<string, RecordedFile>;
}

/** The tool rows between the user's message and the closing row, also those after a joined message. */
export function toolRowsForAnswer(
  messages: ChatMessage[],
  askedId: string,
  closingId: string,
): ToolMessage[] {
  const from = messages.findLastIndex(({ id }) => id === askedId);
  const to = messages.findLastIndex(({ id }) => id === closingId);
  return from < 0 || to < 0 ? [] : messages.slice(from + 1, to).filter((row) => row.kind === "tool");
}

export function ownEdits(rows: ToolMessage[], folder: string, home: string): OwnEdits {
  const fullPath = (path: string) => realPathIfMade(absolutePath(path, folder, home));
  const top = realPathIfMade(folder);
  const reported = new Map<string, RecordedFile>();
  for (const edit of rows.flatMap((row) => row.edit?.files ?? [])) {
    const full = fullPath(edit.path);
    const file = reported.get(full) ?? {
      path: isInside(full, top) ? relative(top, full) : full,
      root: "",
      rel: "",
      binary: false,
      added: 0,
      removed: 0,
      hash: "",
      lines: 0,
      diff: "",
      status: edit.kind === "add" ? "added" : "modified",
      partial: true,
    };
    if (edit.kind === "delete") file.status = "deleted";
    file.added += edit.added;
    file.removed += edit.removed;
    const lines = edit.hunks.flatMap((hunk) => [
      `@@ -${hunk.oldStart || 1} +${hunk.newStart || 1} @@`,
      ...hunk.lines,
    ]);
    file.diff = [file.diff, ...lines].filter(Boolean).join("\n");
    reported.set(full, file);
  }
  return { paths: new Set(rows.flatMap(writtenPaths).map(fullPath)), reported };
}

/**
 * Git's diff, if the edits that the agent reported explain all of it. Otherwise it holds somebody else's work
 * too, and the reported edits take its place.
 */
export function keepOwnDiff(file: RecordedFile, reported: RecordedFile | undefined): RecordedFile {
  if (!reported || reported.added + reported.removed === 0 || file.binary) return file;
  // A modified file without a changed line is one that git was too slow for.
  const isCompared = file.status !== "modified" || file.added + file.removed > 0;
  // Edits that overlap count lines that git never sees, but the file's growth is the same either way.
  const countsFit =
    file.added <= reported.added && file.added - file.removed === reported.added - reported.removed;
  const excerpt = changedLines(reported.diff);
  const leftOut = reported.added + reported.removed - excerpt.length;
  const known = new Set(excerpt);
  const unexplained = changedLines(file.diff).filter((line) => !known.has(line)).length;
  return isCompared && countsFit && unexplained <= leftOut
    ? file
    : { ...reported, path: file.path, root: file.root, rel: file.rel };
}

/** Without white space, because a CLI may report tabs as spaces and leave carriage returns out. */
function changedLines(diff: string): string[] {
  const lines = diff.split("\n").filter((line) => /^[+-]/.test(line));
  return lines.map((line) => line.replaceAll(/\s/g, "").slice(0, COMPARED_CHARS));
}
