/**
 * Each chat has a second copy in the app's own data folder. An agent that cleans a project out deletes the first one only,
 * since nobody looks for ignored files there. And what a project's folder doesn't take is written here.
 */
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, type Stats } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { fieldsOf, recordsOf } from "../../../common/rules/loose-json.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { attempt } from "../../base/thrown.ts";
import {
  factsOf,
  identityOf,
  isAlike,
  makeCopiesFolder,
  mayDiffer,
  moveCopy,
  notedFolder,
  noteFolder,
  PROJECT_FILE,
  shareCopy,
} from "./backup-copy-file.ts";
import { isLinked, projectOf, readStored, stampOf } from "./chat-file-write.ts";
import { journalOf } from "./chat-journal.ts";
import { chatsDir, INDEX_FILE } from "./chat-paths.ts";

export type ChatCopies = ReturnType<typeof createChatCopies>;

export function createChatCopies(top: string) {
  const folderOf = (repoPath: string) =>
    join(top, createHash("sha256").update(resolve(repoPath)).digest("hex").slice(0, 24));

  /** Empty for an index, which is made again from the chats, and for what is a copy itself. */
  const copyOf = (file: string) =>
    basename(file) === INDEX_FILE || dirname(dirname(file)) === top
      ? ""
      : join(folderOf(projectOf(file)), basename(file));

  /**
   * Copies go with their project's folder, whatever its name is by now: they may have what was said while it was at neither
   * place. Another folder that has gone may only be away, as a disk is of which this one is a backup. So what the chats here
   * don't have stays there too. Answers this folder's copies of chats that have another one here by now.
   */
  function followFolder(repoPath: string): string[] {
    const [own, chats, identity] = [folderOf(repoPath), chatsDir(repoPath), identityOf(repoPath)];
    if (!existsSync(repoPath) || isLinked(chats)) return [];
    if (existsSync(own)) noteFolder(own, identity);
    const here = new Set(namesIn(chats));

    function follow(copy: string, isOurs: boolean): string[] {
      const [file, to] = [chats, own].map((folder) => join(folder, basename(copy))) as [string, string];
      if (existsSync(to)) return isOurs ? [copy] : [];
      const isSame = !mayDiffer(file, copy);
      if (!isOurs && !isSame && !haveCommonRow(file, copy)) return [];
      makeCopiesFolder(own, repoPath);
      (isOurs || isSame ? moveCopy : shareCopy)(copy, to);
      return [];
    }

    const others = namesIn(top).map((name) => join(top, name));
    return others.flatMap((folder) => {
      const isOurs = identity !== "" && notedFolder(folder) === identity;
      const names = namesIn(folder).filter((name) => name.endsWith(".json") && (isOurs || here.has(name)));
      if (folder === own || names.length === 0 || existsSync(projectNamedIn(folder))) return [];
      return names.flatMap((name) => follow(join(folder, name), isOurs));
    });
  }

  return {
    folderOf,
    copyOf,
    followFolder,

    /** The chat's copy when it may hold something else than the file had with this stamp, or is missing. Else empty. */
    otherCopyOf(file: string, stamp: string): string {
      const copy = copyOf(file);
      if (copy && stamp && !existsSync(copy)) attempt(() => followFolder(projectOf(file)));
      return copy && (!existsSync(copy) || mayDiffer(file, copy) || stampOf(file) !== stamp) ? copy : "";
    },

    /** The same for a whole list, which knows the facts of its files and those that have no journal. */
    compareIn(repoPath: string): (name: string, file: Stats) => boolean {
      const folder = folderOf(repoPath);
      const names = new Set(namesIn(folder));
      return (name, file) =>
        names.has(name) && (names.has(journalOf(name)) || !isAlike(file, factsOf(join(folder, name))));
    },

    names: (repoPath: string) => namesIn(folderOf(repoPath)).filter((name) => name.endsWith(".json")),

    /** For one that its project has never taken. */
    forgetChat: (file: string) => rmSync(copyOf(file), { force: true }),

    /** The project's folder has gone with the user's will. */
    forgetProject: (repoPath: string) => rmSync(folderOf(repoPath), { recursive: true, force: true }),
  };
}

/** Else the two have no more than their id in common, and a stranger's clone would get the user's words. */
function haveCommonRow(file: string, copy: string): boolean {
  const [own, others] = [file, copy].map((path) => recordsOf(fieldsOf(readStored(path).stored).messages));
  const ids = new Set(own!.map(({ id }) => id));
  return others!.some(({ id }) => ids.has(id));
}

const projectNamedIn = (folder: string) =>
  attempt(() => readFileSync(join(folder, PROJECT_FILE), "utf8")) ?? "";
