import { readdir, realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";

/**
 * What inside of `top` the user's own settings are links to, such as `~/.bashrc`, `~/.claude/settings.json` or
 * `~/.config/git/config`. Whoever keeps them in a project has every program obey what stands there.
 */
export async function linkedSettings(home: string, top: string): Promise<string[]> {
  const links = await linksIn(home, 1, /^\./);
  // One may lead to a drive that doesn't answer, and the app must go on meanwhile.
  const targets = await Promise.all(links.map((link) => realpath(link).catch(() => "")));
  return targets.filter((path) => path !== top && holdsPath(top, path));
}

/** What inside of `top` these files and folders are links to, or hold links to, such as a hook or an agent's skill. */
export async function linkedFrom(places: readonly string[], top: string): Promise<string[]> {
  const links = places.map(async (path) => {
    // Whole checkouts lie there.
    if (basename(path) === ".worktrees") return [];
    const [folder, deeper] = basename(path) === ".git" ? [join(path, "hooks"), 0] : [path, 1];
    return [path, ...(await linksIn(folder, deeper))];
  });
  const paths = (await Promise.all(links)).flat();
  const targets = await Promise.all(paths.map((path) => realpath(path).catch(() => "")));
  const known = new Set(places);
  return targets.filter((path) => path !== top && holdsPath(top, path) && !known.has(path));
}

async function linksIn(folder: string, deeper: number, names = /^/): Promise<string[]> {
  const all = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const entries = all.filter(({ name }) => names.test(name));
  const links = entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => join(folder, name));
  const folders = deeper > 0 ? entries.filter((entry) => entry.isDirectory()) : [];
  // There each program has a folder of its own.
  const inside = folders.map(({ name }) => linksIn(join(folder, name), name === ".config" ? 1 : deeper - 1));
  return [...links, ...(await Promise.all(inside)).flat()];
}
