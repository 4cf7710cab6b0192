/**
 * A project whose folder was moved or renamed outside the app, and is then added again, is known by the folder itself.
 * What the app keeps under the old path, such as its variables and schedules, follows it.
 */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { openStoreFile } from "../base/files/store-file.ts";
import { folderAnswers } from "../projects/index.ts";
import { type ChangeParts, tellFolderUsers } from "./change-parts.ts";

export function createRenamedFolders(parts: ChangeParts) {
  const { host, turns, projects, chats } = parts;
  const file = openStoreFile({
    file: join(host.dataDir, "agent-project-identities.json"),
    field: "folders",
    report: host.errors.reportError,
  });
  let known: Map<string, unknown> | undefined;
  const readKnown = () => (known ??= new Map(Object.entries(file.read())));

  /** Where the folder was when a project had it. Empty for one that no project had, or that is there still. */
  function formerPath(folder: string): string {
    const identity = identityOf(folder);
    const isFormer = ([path, other]: [string, unknown]) => other === identity && !existsSync(path);
    return (identity && [...readKnown()].find(isFormer)?.[0]) || "";
  }

  /** Called with the folders of all projects in the list. */
  async function projectsListed(folders: readonly string[]): Promise<void> {
    const known = readKnown();
    const listedBefore = folders.filter((folder) => known.has(folder));
    // A folder that is new in the list may be a renamed project's, whose chats are opened right after this.
    await follow(folders.filter((folder) => !known.has(folder)));
    // The others may be on a network disk that is out of reach, and a look there would hold up the whole app.
    const followIfThere = async (folder: string) =>
      (await folderAnswers(host.clock, folder)) && follow([folder]);
    await Promise.all(listedBefore.map(followIfThere));
  }

  async function follow(folders: readonly string[]): Promise<void> {
    const known = readKnown();
    const moves: { source: string; destination: string }[] = [];
    let isNew = false;
    for (const folder of folders) {
      const identity = identityOf(folder) || (known.get(folder) ?? "");
      if (known.get(folder) === identity) continue;
      const source = formerPath(folder);
      if (source) {
        known.delete(source);
        moves.push({ source, destination: folder });
      }
      known.set(folder, identity);
      isNew = true;
    }
    for (const move of moves) {
      // What couldn't be written to the old folder is in the chats' copies, which move too. So those saves
      // are dropped: they would never succeed, and would keep the app from quitting.
      await chats.flushProject(move.source);
      chats.dropProject(move.source);
      turns.moveRepoPath(move.source, move.destination);
      projects.folders.move(move.source, move.destination);
      await tellFolderUsers(parts, (user) => user.moved?.(move));
    }
    // Written last, so that the next start does the moves again if the app was killed during them.
    if (isNew) file.write(Object.fromEntries(known));
  }

  return { formerPath, projectsListed };
}

/** Empty where the system doesn't tell when a folder was made: its number alone is soon another folder's. */
function identityOf(folder: string): string {
  const facts = statSync(folder, { throwIfNoEntry: false });
  return facts?.isDirectory() && facts.birthtimeMs > 0
    ? `${facts.dev}:${facts.ino}:${facts.birthtimeMs}`
    : "";
}
