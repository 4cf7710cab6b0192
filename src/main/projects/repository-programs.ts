/** What a repository's own settings and hooks have git start. A clone brings none, but a copied folder may. */
import { existsSync, readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import { upwardsInCheckout } from "../base/files/folders-above.ts";
import { gitFolderOf } from "../base/files/git-folder.ts";
import { realPathIfMade } from "../base/files/links.ts";
import type { RunResult } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";
import { attempt } from "../base/thrown.ts";
import { repositoriesInIndex } from "./git-index.ts";

/**
 * The setting by which git takes a folder with `HEAD`, `objects` and `refs` for a repository only when told
 * to. A clone can bring such a folder.
 */
export const BARE_SETTING = "safe.bareRepository";
/** Settings whose programs start when git only compares files, by git itself or by Git LFS. */
const COMPARES = /^(core\.fsmonitor|filter\..*\.(clean|smudge|process|required)|lfs\..*\.(clean|smudge))$/s;
/**
 * Settings whose programs start when git shows something. No git command that the app runs by itself heeds
 * them. A pager isn't among them, since git starts that only in a terminal.
 */
const SHOWS = /^(diff\.(external|.*\.(command|textconv))|gpg\..*program|log\.diffmerges|hook\..*\.command)$/s;
/** Settings whose programs start when git fetches. In a partial clone it does so as soon as it looks. */
const FETCHES =
  /^(core\.(sshcommand|gitproxy|askpass|alternaterefscommand)|credential\..*|remote\..*\.(uploadpack|vcs)|protocol\..*)$/s;
const IS_PARTIAL = /^(extensions\.partialclone|remote\..*\.promisor)$/s;
/** Settings with a harmless value: they start git's own watcher, the user's Git LFS, or nothing. */
const STARTS_NONE =
  /^(core\.fsmonitor(\n(true|false|yes|no|on|off|\d)?)?|filter\..*\.required(\n.*)?|filter\.lfs\.\w+\ngit-lfs [\w-]+( --skip)?( -- %f)?)$/s;
/** Settings without any of these words start no program when git compares, wherever else they may lead. */
const MAY_NAME = /include|fsmonitor|filter|lfs|worktree/i;
/** The only hook that runs when git looks. */
const HOOK = "hooks/post-index-change";
/** How many repositories inside are looked at. Each takes two starts of git. */
const MOST_INSIDE = 60;

interface Needs {
  home: string;
  /** Runs git in the folder. */
  run(folder: string, ...args: string[]): Promise<RunResult>;
  runEnv(): Environment;
}

export function createRepositoryPrograms({ home, run, runEnv }: Needs) {
  /**
   * Variables with which git starts no program that the repository names. Null when git gave no answer. An
   * option `-c` would not do, since it can't name a filter with "=" in its name.
   */
  async function withoutOwnPrograms(folder: string): Promise<Environment | null> {
    const isPlain = hasPlainSettings(folder);
    const own = isPlain ? [] : (await ownSettings(folder))?.map(nameOf).filter((name) => COMPARES.test(name));
    // A variable can't name what isn't UTF-8.
    if (!own || own.some((name) => name.includes("\ufffd"))) return null;
    const settings = [["core.hooksPath", "/dev/null"], ...own.map((name) => [name, ""])];
    const first = Number(runEnv().GIT_CONFIG_COUNT) || 0;
    const variables = settings.flatMap(([name, value], at) => [
      [`GIT_CONFIG_KEY_${first + at}`, name],
      [`GIT_CONFIG_VALUE_${first + at}`, value],
    ]);
    return {
      ...Object.fromEntries(variables),
      GIT_CONFIG_COUNT: String(first + settings.length),
      // A partial clone would fetch what it lacks, with a program of its own choice.
      GIT_ALLOW_PROTOCOL: "",
      // If `.git` is no repository after all, git must not use one further up, whose settings were not read.
      ...(isPlain && { GIT_CEILING_DIRECTORIES: dirname(folder) }),
    };
  }

  /** The settings of the repository and of files that it includes: each name, and its value on a new line. */
  async function ownSettings(folder: string, ...how: string[]): Promise<string[] | null> {
    const { ok, stdout } = await run(folder, ...how, "config", "-z", "--show-scope", "--list");
    const all = [...stdout.matchAll(/([^\0]*)\0([^\0]*)\0/g)];
    return ok
      ? all.flatMap(([, scope, setting]) => (/^(local|worktree)$/.test(scope!) ? setting! : []))
      : null;
  }

  /**
   * Whether an agent's git may start a program that the repository names, or may look beyond the folder's own
   * repository, even when it only looks. Repositories inside are checked too. True also when this is unclear.
   */
  async function namesPrograms(folder: string, seen = new Set<string>()): Promise<boolean> {
    // The agent's own git also works in a bare repository.
    const asAgents = ["-c", `${BARE_SETTING}=all`];
    const [settings, place] = await Promise.all([
      ownSettings(folder, ...asAgents),
      run(folder, ...asAgents, "rev-parse", "--show-toplevel", "--git-path", HOOK),
    ]);
    const names = settings?.filter((setting) => !STARTS_NONE.test(setting)).map(nameOf);
    if (!names || names.some((name) => COMPARES.test(name) || SHOWS.test(name)) || fetchesByProgram(names))
      return true;
    // Outside of every repository there are no settings either.
    if (!place.ok) return names.length > 0;
    const [top = "", hook = ""] = place.stdout.split("\n");
    const real = realPathIfMade(resolve(top));
    const isOwn = real === realPathIfMade(upwardsInCheckout(folder).at(-1)!);
    if (!isOwn || holdsPath(real, realPathIfMade(home)) || existsSync(resolve(folder, hook))) return true;
    seen.add(real);
    const inner = (await repositoriesIn(real))?.filter((path) => existsSync(join(path, ".git")));
    const others = inner?.filter((path) => !seen.has(realPathIfMade(path)));
    if (!others || others.length > MOST_INSIDE) return true;
    return (await Promise.all(others.map((path) => namesPrograms(path, seen)))).includes(true);
  }

  /** The repositories that a checkout lists inside it. They need not be there. Null without git's answer. */
  async function repositoriesIn(top: string): Promise<string[] | null> {
    const known = await repositoriesInIndex(gitFolderOf(top));
    if (known) return known.map((path) => join(top, path));
    const { ok, stdout } = await run(top, "-c", "core.fsmonitor=", "ls-files", "-z", "--stage", "--sparse");
    // Usually it says 160000, but git heeds only some bits of that.
    const inner = [...stdout.matchAll(/(?<=[1357])6[0-7]{4} [\da-f]{40,64} \d\t([^\0]*)/g)];
    const paths = inner.map(([, path]) => join(top, path!));
    // A name that isn't UTF-8 has become another one.
    return ok && !paths.join().includes("\ufffd") ? paths : null;
  }

  return {
    withoutOwnPrograms,
    namesPrograms: (folder: string) => namesPrograms(folder),
  };
}

/** Whether the settings start no program. True for most repositories, which saves asking git. */
function hasPlainSettings(folder: string): boolean {
  const inGit = (name: string) => join(folder, ".git", name);
  const settings = attempt(() => readFileSync(inGit("config"), "latin1"));
  return settings !== undefined && !MAY_NAME.test(settings) && !existsSync(inGit("commondir"));
}

const nameOf = (setting: string) => setting.split("\n", 1)[0]!;

function fetchesByProgram(names: readonly string[]): boolean {
  return [IS_PARTIAL, FETCHES].every((pattern) => names.some((name) => pattern.test(name)));
}
