/**
 * What the commands of a Codex below full access can read: all but keys, logins and the app's own data. What is closed is never
 * named in Codex's settings, only left out. With one entry that denies, Codex would keep a command in its sandbox that the
 * user has allowed to leave it, and a push would have neither network nor key.
 */
import { type Dirent, existsSync, readlinkSync } from "node:fs";
import { delimiter, dirname, extname, join, resolve } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { HANDED_OVER, KEY_PLACES, LOGIN_FILES } from "../../../common/rules/rights/key-places.ts";
import { entriesIn } from "../../base/files/folder-entries.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

/** Folders at the top of the disk that Codex opens by itself. */
const OPEN = ["bin", "dev", "etc", "lib", "lib64", "proc", "sbin", "tmp", "usr"];
/** Folders below the home folder in which nearly everything belongs to desktop programs. */
const CROWDED = [".config", ".local/share"];
/** What commands need from those folders, besides what a variable such as the PATH names. */
const USED_BY_COMMANDS = [
  ...["git", "mise", "fonts", "fontconfig"],
  ...["bun", "deno", "fnm", "nvm", "pnpm", "yarn"],
  ...["hatch", "jupyter", "pip", "pipx", "pypoetry", "ruff", "uv", "virtualenv", "virtualenvs"],
  ...["cargo", "composer", "gem", "ghcup", "go", "opam", "rustup"],
];

/** The keys, logins and app data that exist on this computer, by their real paths. */
export function closedPlaces({ services, env }: TurnSetup): string[] {
  const { CODEX_HOME, CLAUDE_CONFIG_DIR } = env();
  const logins = [CODEX_HOME, CLAUDE_CONFIG_DIR].flatMap((folder) =>
    folder ? LOGIN_FILES.map((name) => join(folder, name)) : [],
  );
  const keys = KEY_PLACES.map((name) => join(services.shell.home, name));
  return [...keys, ...logins, services.dataDir].filter(existsSync).map(realPathIfMade);
}

export function readablePlaces(setup: TurnSetup, further: readonly string[]): string[] {
  const { services } = setup;
  const home = realPathIfMade(services.shell.home);
  const data = realPathIfMade(services.dataDir);
  const closed = closedPlaces(setup);
  const keys = closed.filter((place) => place !== data);
  const crowded = CROWDED.map((name) => join(home, name));
  const named = foldersNamedIn(setup.env());
  const forAgents = [
    ...HANDED_OVER.map((name) => join(data, name)),
    ...named.filter((path) => holdsPath(data, path) && !holdsPath(path, data)),
  ];
  // Made now if missing, because the sandbox wouldn't show a folder that is made later.
  for (const folder of forAgents) services.holdFolder(folder);

  /**
   * What can be read in a folder, without the places in `shut`. No entry itself is looked at, since it may
   * lie on a disk that never answers. `real` is the folder without links.
   */
  function open(folder: string, shut: string[], real = folder, above: string[] = []): string[] {
    if (!shut.some((place) => holdsPath(real, place))) return [folder];
    return entriesIn(folder).flatMap((entry) => {
      const path = join(folder, entry.name);
      const target = behind(entry, path, real);
      const isShut = shut.some((place) => holdsPath(place, target));
      const isAbove = [real, ...above].includes(target);
      return isShut || isAbove || !isUsed(entry, path, real)
        ? []
        : open(path, shut, target, [real, ...above]);
    });
  }

  /**
   * Each entry in the list costs every command some time. So of loose files, it has only instructions and
   * those directly in the home folder.
   */
  function isUsed(entry: Dirent, path: string, folder: string): boolean {
    if (folder === "/") return !OPEN.includes(entry.name);
    if (crowded.includes(folder))
      return USED_BY_COMMANDS.includes(entry.name) || named.some((other) => holdsPath(path, other));
    return !entry.isFile() || folder === home || extname(path) === ".md";
  }

  return [
    ...new Set([
      ...["/", ...further].flatMap((folder) => open(folder, closed)),
      ...forAgents.flatMap((folder) => open(folder, keys)),
    ]),
  ];
}

/** The folders that the variables name. Through these, an agent's commands find what they work with. */
function foldersNamedIn(env: Environment): string[] {
  return Object.values(env)
    .flatMap((value = "") => value.split(delimiter))
    .map((path) => (extname(path) ? dirname(path) : path));
}

function behind(entry: Dirent, path: string, realFolder: string): string {
  const target = entry.isSymbolicLink() ? attempt(() => readlinkSync(path)) : undefined;
  return resolve(realFolder, target ?? entry.name);
}
