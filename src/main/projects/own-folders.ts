/**
 * The folders in which a project's agents may be put to work: those inside it, and those the user gave it. The second
 * kind is remembered in the app's own folder, because all that lies in the project's may have come with a clone.
 */
import { realpathSync } from "node:fs";
import { isAbsolute, join, relative } from "node:path";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import { mayLookUp } from "../base/files/network-paths.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import type { ReportError } from "../base/reporting.ts";
import { attempt } from "../base/thrown.ts";
import { leadsOut, rewriteRootPath } from "./project-folder.ts";

const STORE_FILE = "agent-project-folders.json";

export type OwnFolders = ReturnType<typeof createOwnFolders>;

export function createOwnFolders(dataDir: string, report: ReportError) {
  const file = openStoreFile({ file: join(dataDir, STORE_FILE), field: "projects", report });
  const given = new Map(Object.entries(file.read()));
  const givenTo = (repoPath: string) => listOf(given.get(repoPath));

  function has(repoPath: string, folder: string): boolean {
    return folder === repoPath || givenTo(repoPath).includes(folder) || liesInside(repoPath, folder);
  }

  /** Only for folders that the user chose, never for ones read from a chat. */
  function add(repoPath: string, folders: string[]): void {
    const further = folders.filter((folder) => folder && !has(repoPath, folder));
    if (further.length === 0) return;
    given.set(repoPath, [...givenTo(repoPath), ...further]);
    file.write(Object.fromEntries(given));
  }

  /** Called when a folder has moved, with the projects and the given folders in it. */
  function move(from: string, to: string): void {
    const moved = (path: unknown) => rewriteRootPath(textOf(path), from, to);
    const entries = [...given.keys()].map(
      (repoPath) => [moved(repoPath), givenTo(repoPath).map(moved)] as const,
    );
    given.clear();
    for (const [repoPath, folders] of entries) given.set(repoPath, folders);
    if (given.size > 0) file.write(Object.fromEntries(given));
  }

  return { has, add, move };
}

function liesInside(repoPath: string, folder: string): boolean {
  if (!isAbsolute(folder) || !mayLookUp(folder)) return false;
  const way = attempt(() => relative(realpathSync.native(repoPath), realpathSync.native(folder)));
  return way !== undefined && !leadsOut(way);
}
