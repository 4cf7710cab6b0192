import { statSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { isAbsolute, join, relative, sep } from "node:path";
import type { Answer } from "../../common/contract/answers.ts";
import { type Clock, within } from "../base/clock.ts";
import { attempt } from "../base/thrown.ts";

export const PROJECT_GONE = "That project folder is gone. Pick it again.";
export const FOLDER_UNREADABLE = "That folder could not be opened.";

/** A folder that takes twice as long to answer counts as away. A busy computer mustn't make one seem so. */
const LOOK_LIMIT_MS = 1500;

/**
 * Whether a picked folder lies inside a project. Real paths are compared, so a link that leads out of the project
 * can't put an agent outside it. No path is ever trimmed: a folder's name may end in a blank.
 */
export async function checkProjectFolder(
  projectPath: string,
  folderPath: string,
  { projectName = "", allowProject = false } = {},
): Promise<Answer<{ path: string; relative: string }>> {
  const name = projectName.trim() || "this project";
  if (!projectPath.trim()) return { ok: false, error: "This project has no folder yet." };
  if (!folderPath.trim()) return { ok: false, error: "No folder was chosen." };
  const project = await realFolder(projectPath);
  if (!project) return { ok: false, error: "That project folder is gone." };
  const folder = await realFolder(folderPath);
  if (!folder) return { ok: false, error: FOLDER_UNREADABLE };

  const way = relative(project, folder);
  if (!way && !allowProject)
    return { ok: false, error: `That is ${name} itself. Use + on ${name} to start an agent there.` };
  if (leadsOut(way)) return { ok: false, error: `Choose a folder inside ${name}.` };
  return { ok: true, path: folderPath, relative: way };
}

/** Whether a relative path leads out of its folder. On Windows, the one to another drive is absolute. */
export function leadsOut(way: string): boolean {
  return way.split(sep)[0] === ".." || isAbsolute(way);
}

/** Compares the paths as they are written. The folder itself counts, an empty or relative path never. */
export function isInside(path: string, folder: string): boolean {
  return isAbsolute(path) && isAbsolute(folder) && !leadsOut(relative(folder, path));
}

/** Where a path is once a folder has moved. Any text that doesn't lie in that folder stays as it is. */
export function rewriteRootPath(path: string, oldRoot: string, newRoot: string): string {
  return isInside(path, oldRoot) ? join(newRoot, relative(oldRoot, path)) : path;
}

/** The folder's real path, or empty when there is no folder. */
export async function realFolder(path: string): Promise<string> {
  // Only its end counts, not what it says: it may have begun before the folder was made.
  await lookAt(path);
  const real = await realpath(path).catch(() => "");
  return isFolder(real) ? real : "";
}

export function isFolder(path: string): boolean {
  return attempt(() => statSync(path).isDirectory()) ?? false;
}

/** The looks at folders that have no answer yet. */
const looks = new Map<string, Promise<boolean>>();

/**
 * On a network disk out of reach, a look may never end, and Node has only four threads for all files. So
 * whoever asks meanwhile shares it.
 */
function lookAt(folder: string): Promise<boolean> {
  const look =
    looks.get(folder) ??
    stat(folder)
      .then((facts) => facts.isDirectory())
      .catch(() => false)
      .finally(() => looks.delete(folder));
  looks.set(folder, look);
  return look;
}

/**
 * The same as `isFolder`, for what is asked of every project. On a network disk out of reach, each look takes
 * long or never ends, and one that blocks would hold up the whole app.
 */
export async function folderAnswers(clock: Clock, folder: string): Promise<boolean> {
  const look = lookAt(folder);
  const answer = () => within(clock, LOOK_LIMIT_MS, look, null);
  // If the app itself has stood still, the limit passes before the disk's answer is taken. So it has a second one.
  return (await answer()) ?? (await answer()) ?? false;
}
