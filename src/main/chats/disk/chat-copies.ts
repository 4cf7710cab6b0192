/**
 * Each chat has a second copy in the app's own data folder. An agent that cleans a project out deletes the first one only,
 * since nobody looks for ignored files there. And what a project's folder doesn't take is written here.
 */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, renameSync, rmSync, type Stats } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import type { ChatEntries } from "../../../common/contract/records/chat.ts";
import { isFields } from "../../../common/rules/loose-json.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import { projectOf, stampOf } from "./chat-file-write.ts";
import { journalOf } from "./chat-journal.ts";
import { INDEX_FILE } from "./chat-paths.ts";
import { missingIn, unitedEntries } from "./chat-versions.ts";
import {
  changesBeside,
  factsOf,
  isAlike,
  makeCopiesFolder,
  mayDiffer,
  PROJECT_FILE,
  takenBeside,
} from "./copy-file.ts";

export type ChatCopies = ReturnType<typeof createChatCopies>;

export function createChatCopies(top: string) {
  const folderOf = (repoPath: string) =>
    join(top, createHash("sha256").update(resolve(repoPath)).digest("hex").slice(0, 24));

  /** Empty for an index, which is made again from the chats. */
  const copyOf = (file: string) =>
    basename(file) === INDEX_FILE ? "" : join(folderOf(projectOf(file)), basename(file));

  /** The projects whose copies are where they belong. */
  const settled = new Set<string>();

  /**
   * Chats that lie here now came along when their folder was moved or renamed. Their copies follow: those may have what was
   * said while the folder was at neither place.
   */
  function followFolder(repoPath: string, names: ReadonlySet<string>): void {
    const own = folderOf(repoPath);
    if (settled.has(own)) return;
    settled.add(own);
    const had = new Set(namesIn(own));
    for (const folder of namesIn(top).map((name) => join(top, name))) {
      if (folder === own || existsSync(projectNamedIn(folder))) continue;
      for (const name of namesIn(folder).filter((name) => names.has(name) && !had.has(name))) {
        makeCopiesFolder(own, repoPath);
        for (const part of [name, journalOf(name), changesBeside(name), takenBeside(name)])
          if (existsSync(join(folder, part))) renameSync(join(folder, part), join(own, part));
      }
      if (namesIn(folder).every((name) => name === PROJECT_FILE))
        rmSync(folder, { recursive: true, force: true });
    }
  }

  function taken(file: string): ChatEntries | null {
    const found = readJsonFile(takenBeside(copyOf(file)));
    return found.state === "read" && isFields(found.value) ? (found.value as unknown as ChatEntries) : null;
  }

  return {
    folderOf,
    copyOf,
    followFolder,

    /** The chat's copy when it may hold something else than the file had with this stamp. Else empty. */
    otherCopyOf(file: string, stamp: string): string {
      const copy = copyOf(file);
      return copy && (mayDiffer(file, copy) || stampOf(file) !== stamp) ? copy : "";
    },

    /** The same for a whole list, which knows the facts of its files and those that have no journal. */
    compareIn(repoPath: string): (name: string, file: Stats) => boolean {
      const folder = folderOf(repoPath);
      const names = new Set(namesIn(folder));
      return (name, file) =>
        names.has(name) && (names.has(journalOf(name)) || !isAlike(file, factsOf(join(folder, name))));
    },

    names: (repoPath: string) => namesIn(folderOf(repoPath)).filter((name) => name.endsWith(".json")),

    /** What files from elsewhere took out of a chat. Null when that is nothing. */
    taken,

    /** False when the disk refuses it. */
    keepTaken(file: string, entries: ChatEntries): boolean {
      const earlier = taken(file);
      if (earlier && !missingIn(earlier, entries)) return true;
      const all = earlier ? unitedEntries(earlier, entries) : entries;
      const copy = copyOf(file);
      try {
        makeCopiesFolder(dirname(copy), projectOf(file));
        writeWhole(takenBeside(copy), JSON.stringify(all), { ownerOnly: true, flush: true });
        return true;
      } catch {
        return false;
      }
    },

    forgetTaken: (file: string) => rmSync(takenBeside(copyOf(file)), { force: true }),

    /** For one that its project has never taken. */
    forgetChat: (file: string) => rmSync(copyOf(file), { force: true }),

    /** The project's folder has gone with the user's will. */
    forgetProject: (repoPath: string) => rmSync(folderOf(repoPath), { recursive: true, force: true }),
  };
}

const projectNamedIn = (folder: string) =>
  attempt(() => readFileSync(join(folder, PROJECT_FILE), "utf8")) ?? "";
