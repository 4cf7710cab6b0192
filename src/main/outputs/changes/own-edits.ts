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
 * Git's diff, which also has what a formatter made of the agent's lines. If another chat has written to the file too, the
 * reported edits take its place. They may be excerpts.
 */
export function keepOwnDiff(
  file: RecordedFile,
  reported: RecordedFile | undefined,
  isShared: boolean,
): RecordedFile {
  if (!reported || reported.added + reported.removed === 0 || file.binary) return file;
  // A modified file without a changed line is one that git was too slow for.
  const isCompared = file.status !== "modified" || file.added + file.removed > 0;
  return isCompared && !isShared ? file : { ...reported, path: file.path, root: file.root, rel: file.rel };
}
