/**
 * Each chat has a second copy in the app's own data folder. When an agent cleans a project out, with all
 * files that Git ignores, only the chat's own file is lost. And what a project's folder refuses is written to
 * the copy.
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

  /**
   * Where a chat has its copy. Empty for an index, which can be made again from the chats, and for a file
   * that is a copy itself.
   */
  const copyOf = (file: string) =>
    basename(file) === INDEX_FILE || dirname(dirname(file)) === top
      ? ""
      : join(folderOf(projectOf(file)), basename(file));

  /**
   * Finds this project's copies under a path that it had before. They are moved here, since they may have
   * words that were saved while the project was at neither path.
   *
   * Another project that is gone may only be away, such as a disk of which this project is a backup. Its
   * copies of chats that are here too are taken over, and stay there as well if they differ from the chat
   * here.
   *
   * Returns those of this project's copies that could not be moved, because the chat has another one by now.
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

    /** The path of the chat's copy if it is missing, or may differ from the file with this stamp. Else "". */
    otherCopyOf(file: string, stamp: string): string {
      const copy = copyOf(file);
      if (copy && stamp && !existsSync(copy)) attempt(() => followFolder(projectOf(file)));
      return copy && (!existsSync(copy) || mayDiffer(file, copy) || stampOf(file) !== stamp) ? copy : "";
    },

    /**
     * For a whole list: tells of each file whether its copy may differ. The list knows the files' facts, and
     * asks only about files without a journal.
     */
    compareIn(repoPath: string): (name: string, file: Stats) => boolean {
      const folder = folderOf(repoPath);
      const names = new Set(namesIn(folder));
      return (name, file) =>
        names.has(name) && (names.has(journalOf(name)) || !isAlike(file, factsOf(join(folder, name))));
    },

    names: (repoPath: string) => namesIn(folderOf(repoPath)).filter((name) => name.endsWith(".json")),

    /** Deletes the copy of a new chat that could not be saved in its project. */
    forgetChat: (file: string) => rmSync(copyOf(file), { force: true }),

    /** Deletes a project's copies, once the user has deleted the project itself. */
    forgetProject: (repoPath: string) => rmSync(folderOf(repoPath), { recursive: true, force: true }),
  };
}

/**
 * Whether a chat and a copy have a message in common. If it were only the id, a stranger's clone could get
 * the user's words.
 */
function haveCommonRow(file: string, copy: string): boolean {
  const [own, others] = [file, copy].map((path) => recordsOf(fieldsOf(readStored(path).stored).messages));
  const ids = new Set(own!.map(({ id }) => id));
  return others!.some(({ id }) => ids.has(id));
}

const projectNamedIn = (folder: string) =>
  attempt(() => readFileSync(join(folder, PROJECT_FILE), "utf8")) ?? "";
