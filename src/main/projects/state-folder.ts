/** Each project keeps the app's state for it in one folder of its own, so that the state travels with the project. */
import { existsSync, lstatSync, renameSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";

export const NEW_DIR = ".tamsel";
export const LEGACY_DIRS: readonly string[] = [".quenbar"];

/** What git is told to leave out, so that the app's state never shows as somebody's work. */
export const STATE_EXCLUDES = [NEW_DIR, ...LEGACY_DIRS].map((name) => `${name}/`);

/** What an agent CLI, or the app for it, writes into a working folder. */
export const MANAGED_EXCLUDES = [".claude/settings.local.json"];

/** A path in the state folder. Ask at the moment of use, since a migration may rename the folder. */
export function stateFolder(repoPath: string, ...segments: string[]): string {
  return join(repoPath, stateFolderName(repoPath), ...segments);
}

/**
 * A path in the state folder, for writing. Throws when any part of it is a link, which a clone may have
 * brought.
 */
export function unlinkedStateFolder(repoPath: string, ...segments: string[]): string {
  return unlinkedPath(repoPath, stateFolderName(repoPath), ...segments);
}

export function unlinkedPath(root: string, ...segments: string[]): string {
  return segments.reduce((folder, segment) => {
    const path = join(folder, segment);
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink())
      throw new Error(`${path} is a link, and Tamsel does not follow it.`);
    return path;
  }, root);
}

export function stateFolderName(repoPath: string): string {
  return [NEW_DIR, ...LEGACY_DIRS].find((name) => existsSync(join(repoPath, name))) ?? NEW_DIR;
}

/**
 * Gives an older state folder the current name, and returns the folder to use. It is renamed and never copied: half
 * a copy of chats in use would be worse than trying again another time.
 */
export function migrateStateFolder(repoPath: string, log: Log, rename = renameSync): string {
  const name = stateFolderName(repoPath);
  const current = join(repoPath, NEW_DIR);
  if (name === NEW_DIR) return current;

  const legacy = join(repoPath, name);
  try {
    rename(legacy, current);
    log(`migrated project dir ${name} -> ${NEW_DIR} in ${repoPath}`);
    return current;
  } catch (error) {
    if (existsSync(current)) return current;
    log(`project dir migration deferred (${name}) in ${repoPath}: ${messageOf(error)}`);
    return legacy;
  }
}
