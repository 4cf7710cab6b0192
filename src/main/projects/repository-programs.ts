/** What a repository brings along that could start programs: its settings and hooks, and files that others obey. */
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { delimiter, dirname, relative, resolve } from "node:path";
import { steeringPart } from "../../common/rules/rights/steering-files.ts";
import { withoutLineEnd } from "../base/files/lines.ts";
import type { RunResult } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";

/** Without it git takes any folder with `HEAD`, `objects` and `refs` for a repository, and a clone can bring one. */
export const BARE_SETTING = "safe.bareRepository";
/** The settings whose programs git, or the user's own filter for large files, starts when it only compares files. */
const PROGRAM_SETTINGS = String.raw`^(core\.fsmonitor|filter\..*\.(clean|smudge|process|required)|lfs\..*\.(clean|smudge))$`;
/** A file without these words has none of them. */
const MAY_NAME_PROGRAMS = /filter|fsmonitor|include|worktreeconfig|lfs(\.|\s*"[e\\])/i;
const NO_SETTINGS: readonly string[][] = [];
/**
 * The settings of a repository that name no program, or none that runs when git only looks. A clone that fetches what it
 * lacks as it looks isn't among them.
 */
const NAMES_NONE = new RegExp(
  `^(${[
    "core\\.(repositoryformatversion|filemode|bare|worktree|logallrefupdates|ignorecase|precomposeunicode|symlinks)",
    "core\\.(autocrlf|safecrlf|eol|whitespace|longpaths|quotepath|abbrev|compression|sharedrepository|excludesfile)",
    "core\\.(hookspath|editor|sshcommand|untrackedcache|preloadindex|commitgraph|sparsecheckout(cone)?)",
    // Then git does it by itself.
    "core\\.fsmonitor\n(true|false)$",
    "remote\\..*\\.(url|pushurl|fetch|push|prune|tagopt|gh-resolved)",
    "(alias|branch|submodule|url|http|https|credential|difftool|mergetool)\\..*",
    "lfs\\..*\\.(access|locksverify)",
    "extensions\\.(noop|objectformat|compatobjectformat|refstorage|preciousobjects|worktreeconfig|relativeworktrees)",
    "(user|author|committer|init|fetch|pull|push|merge|rebase|commit|tag|status|color|advice|gc|lfs)\\.[^.]+",
    "(maintenance|index|feature|pack|rerere|checkout|column|blame|grep|gui)\\.[^.]+",
  ].join("|")})(\n|$)`,
);
/** The app's own looks ask for nothing that heeds these: signatures, merges made anew, and a written index. */
const AGENTS_LOOK: readonly string[][] = [
  [BARE_SETTING, "explicit"],
  ["log.showSignature", "false"],
  ...["gpg", "gpg.openpgp", "gpg.ssh", "gpg.x509"].map((name) => [`${name}.program`, "false"]),
  ["gpg.ssh.defaultKeyCommand", ""],
  ["log.diffMerges", "separate"],
  ["diff.submodule", "short"],
  ["status.submoduleSummary", "false"],
  ["diff.autoRefreshIndex", "false"],
  // A partial clone would note in its settings that it fetches what it lacks. With this value git doesn't begin to.
  ["fetch.parallel", "-1"],
];
const MAX_PLAIN_SETTINGS_BYTES = 256 * 1024;

interface Needs {
  /** Runs git in the folder. */
  run(folder: string, ...args: string[]): Promise<RunResult>;
  runWith(
    folder: string,
    args: string[],
    options: { env?: Environment; onlyLooks?: boolean },
  ): Promise<RunResult>;
  isInRepository(folder: string): Promise<boolean>;
  runEnv(): Environment;
}

export function createRepositoryPrograms({ run, runWith, isInRepository, runEnv }: Needs) {
  /** As variables, because `-c` can't name a filter that has "=" in its name. Null when git gave no answer. */
  async function withoutOwnPrograms(folder: string, further = NO_SETTINGS): Promise<Environment | null> {
    const isPlain = hasPlainSettings(folder);
    const own = isPlain ? [] : await ownProgramSettings(folder);
    if (!own) return null;
    const settings = [["core.hooksPath", "/dev/null"], ...own.map((name) => [name, ""]), ...further];
    const first = further === NO_SETTINGS ? Number(runEnv().GIT_CONFIG_COUNT) || 0 : 0;
    const variables = settings.flatMap(([name, value], at) => [
      [`GIT_CONFIG_KEY_${first + at}`, name],
      [`GIT_CONFIG_VALUE_${first + at}`, value],
    ]);
    return {
      ...Object.fromEntries(variables),
      GIT_CONFIG_COUNT: String(first + settings.length),
      // A partial clone would fetch what it lacks, with a program of its own choice.
      GIT_ALLOW_PROTOCOL: "",
      // Should that `.git` be no repository, git must not go on to one above it, whose settings were not read.
      ...(isPlain && { GIT_CEILING_DIRECTORIES: dirname(folder) }),
    };
  }

  /** The variables for an agent's own look. They are whole, since its shell need not have the app's. */
  const agentsLook = (folder: string) => withoutOwnPrograms(folder, AGENTS_LOOK);

  const ownProgramSettings = (folder: string) =>
    ownSettings(folder, "--name-only", "--get-regexp", PROGRAM_SETTINGS);

  /** Those that stand in the repository itself, each as its name, and its value on a further line. */
  async function ownSettings(folder: string, ...which: string[]): Promise<string[] | null> {
    const form = ["-z", "--show-scope", ...which];
    // In another locale the pattern passes over names that aren't UTF-8.
    const env = { LC_ALL: "C" };
    const { ok, stdout, stderr } = await runWith(folder, ["config", ...form], { env });
    // Git also ends with an error when it finds nothing, but then it says nothing.
    if (!ok && (stdout || stderr)) return null;
    // A variable can't name those either.
    if (stdout.includes("\ufffd")) return null;
    return [...stdout.matchAll(/([^\0]*)\0([^\0]*)\0/g)].flatMap(([, scope, setting]) =>
      scope === "local" || scope === "worktree" ? [setting!] : [],
    );
  }

  /** Whether git, even when it only looks there, would start a program that the repository itself names. */
  async function namesPrograms(folder: string): Promise<boolean> {
    const [settings, hook] = await Promise.all([
      ownSettings(folder, "--list"),
      run(folder, "rev-parse", "--git-path", "hooks/post-index-change"),
    ]);
    if (!hook.ok) return isInRepository(folder);
    if (!settings?.every((setting) => NAMES_NONE.test(setting))) return true;
    if (existsSync(resolve(folder, withoutLineEnd(hook.stdout)))) return true;
    // It looks into the repositories inside as well.
    const files = await trackedFiles(folder, ":/");
    return !files || (await Promise.all(files.inner.map(namesPrograms))).includes(true);
  }

  /**
   * Of the folder's repository, as seen from the folder, with the repositories that it knows inside. Null when git gave no
   * answer. There may be a hundred thousand, and everybody waits while one looks at each.
   */
  async function trackedFiles(folder: string, ...which: string[]) {
    const list = ["ls-files", "-z", "--stage", ...which];
    const { ok, stdout } = await runWith(folder, list, { onlyLooks: true });
    if (!ok) return null;
    const entries = stdout.split("\0");
    const pathOf = (entry: string) => entry.slice(entry.indexOf("\t") + 1);
    const inner = entries.filter((entry) => entry.startsWith("160000 ")).map(pathOf);
    return {
      paths: entries.map(pathOf),
      inner: inner.map((path) => resolve(folder, path)).filter((path) => existsSync(resolve(path, ".git"))),
    };
  }

  /**
   * By which others know what to run, of all that the folder's repository knows, and those inside it. Null when git can't
   * tell, as of a repository with very many files.
   */
  async function steeringInside(folder: string): Promise<string[] | null> {
    const files = await trackedFiles(folder);
    if (!files) return (await isInRepository(folder)) ? null : [];
    const deeper = await Promise.all(files.inner.map(steeringInside));
    if (deeper.includes(null)) return null;
    const own = files.inner.map((path) => resolve(path, ".git"));
    const inside = [...own, ...deeper.flatMap((paths) => paths ?? [])].map((path) => relative(folder, path));
    const found = new Set([...files.paths, ...inside].map(steeringPart));
    return [...found].filter(Boolean).map((path) => resolve(folder, path));
  }

  return { withoutOwnPrograms, agentsLook, namesPrograms, steeringInside };
}

/**
 * Whether the folder is a repository's root, and its one file of settings can name no program. Nearly every one is, and
 * knowing it saves a start of git before each turn. It blocks, so as not to queue behind the search for
 * nested repositories.
 */
function hasPlainSettings(folder: string): boolean {
  const inGit = (name: string) => resolve(folder, ".git", name);
  try {
    // A ceiling is one of a list of folders, and is compared with the real path.
    if (folder.includes(delimiter) || realpathSync(folder) !== folder) return false;
    const [settings, names] = [lstatSync(inGit("config")), readdirSync(inGit(""))];
    if (!settings.isFile() || settings.size > MAX_PLAIN_SETTINGS_BYTES) return false;
    if (names.some((name) => name.toLowerCase() === "commondir")) return false;
    return !MAY_NAME_PROGRAMS.test(readFileSync(inGit("config"), "latin1"));
  } catch {
    return false;
  }
}
