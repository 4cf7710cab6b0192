/**
 * Each chat has a second copy in the app's own data folder. An agent that cleans a project out deletes the first one only,
 * since nobody looks for ignored files there.
 */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { namesIn } from "../../base/files/folder-entries.ts";
import { attempt } from "../../base/thrown.ts";
import { journalOf } from "./chat-journal.ts";
import { INDEX_FILE } from "./chat-paths.ts";
import { changesBeside, PROJECT_FILE } from "./copy-file.ts";

export type ChatCopies = ReturnType<typeof createChatCopies>;

export function createChatCopies(top: string) {
  const folderOf = (repoPath: string) =>
    join(top, createHash("sha256").update(resolve(repoPath)).digest("hex").slice(0, 24));

  return {
    folderOf,
    /** Empty for an index, which is made again from the chats. */
    copyOf: (file: string, repoPath: string) =>
      basename(file) === INDEX_FILE ? "" : join(folderOf(repoPath), basename(file)),

    names: (repoPath: string) => namesIn(folderOf(repoPath)).filter((name) => name.endsWith(".json")),

    /** The project's folder has gone with the user's will. */
    forgetProject: (repoPath: string) => rmSync(folderOf(repoPath), { recursive: true, force: true }),

    /** Chats that lie here now came along when their folder was moved or renamed, and their old copies would outlive them. */
    forgetFormerPlaces(repoPath: string, names: readonly string[]): void {
      for (const folder of namesIn(top).map((name) => join(top, name))) {
        if (folder === folderOf(repoPath) || existsSync(projectNamedIn(folder))) continue;
        for (const name of names)
          for (const path of [name, journalOf(name), changesBeside(name)])
            rmSync(join(folder, path), { recursive: true, force: true });
        if (namesIn(folder).every((name) => name === PROJECT_FILE))
          rmSync(folder, { recursive: true, force: true });
      }
    },
  };
}

const projectNamedIn = (folder: string) =>
  attempt(() => readFileSync(join(folder, PROJECT_FILE), "utf8")) ?? "";
