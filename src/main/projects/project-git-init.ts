/** Worktrees, reviews and diffs need git, so a new project's folder gets a repository where that can do no harm. */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { GitStart } from "../../common/contract/projects.ts";
import type { Os } from "../../platform/desktop.ts";
import { namedFolders } from "../../platform/named-folders.ts";
import { pathsOf } from "../base/system.ts";
import type { Git } from "./git.ts";
import { realFolder } from "./project-folder.ts";

/** A repository in one of these would take all of a user's own files under version control. */
const PERSONAL_FOLDERS = [
  "Desktop",
  "Documents",
  "Downloads",
  "Library",
  "Movies",
  "Music",
  "Pictures",
  "Public",
  "Applications",
  "Videos",
];

/** Where Linux puts disks: `/mnt/data`, `/media/usb`, `/media/ada/Backup` and `/run/media/ada/Backup`. */
const LINUX_DRIVE = /^(?:\/mnt|(?:\/run)?\/media(?:\/[^/]+)?)(?:\/[^/]+)?$/;

interface Computer {
  git: Git;
  os: Os;
  home: string;
}

/**
 * Makes a repository without a commit or an ignore file. Leaving the folder alone is no failure: the user
 * didn't ask for git.
 */
export async function initProjectGit(folderPath: string, computer: Computer): Promise<GitStart> {
  if (!folderPath.trim()) return { ok: true, initialized: false, reason: "no-folder" };
  const folder = await realFolder(folderPath);
  const reason = folder ? await reasonToLeave(folder, computer) : "not-a-folder";
  if (reason) return { ok: true, initialized: false, reason };

  const { ok } = await computer.git.run(folder, "init");
  return ok ? { ok, initialized: true } : { ok, initialized: false, reason: "init-failed" };
}

export function isTooBroad(folder: string, home: string, os: Os): boolean {
  const paths = pathsOf(os);
  const spelled = (text: string) => (os === "win32" ? text.toLowerCase() : text);
  const here = spelled(paths.resolve(folder));
  const own = spelled(paths.resolve(home));
  const parent = paths.dirname(here);
  const isOneDrive = (path: string) =>
    os === "win32" && paths.dirname(path) === own && /^onedrive(?: - .*)?$/.test(paths.basename(path));

  if (parent === paths.parse(here).root || parent === "/Volumes") return true;
  if (os === "linux" && LINUX_DRIVE.test(here)) return true;
  if (own === here || own.startsWith(here + paths.sep) || isOneDrive(here)) return true;
  return (
    (parent === own || isOneDrive(parent)) && PERSONAL_FOLDERS.map(spelled).includes(paths.basename(here))
  );
}

async function reasonToLeave(folder: string, { git, os, home }: Computer): Promise<GitStart["reason"]> {
  if (isTooBroad(folder, (await realFolder(home)) || home, os)) return "too-broad";
  if (Object.values(namedFolders(home)).includes(folder)) return "too-broad";
  if (existsSync(join(folder, ".git"))) return "already-git";
  if (await holdsRepositories(folder)) return "holds-repositories";
  if (!(await git.findGit())) return "no-git";
  // Inside another repository a second one would split it.
  return (await git.isInRepository(folder)) ? "already-git" : undefined;
}

async function holdsRepositories(folder: string): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.some(
    (entry) =>
      entry.isDirectory() && !entry.name.startsWith(".") && existsSync(join(folder, entry.name, ".git")),
  );
}
