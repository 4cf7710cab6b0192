/** Finding git, and the few things that the app asks of it about a folder. */
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { appendFile, lstat, mkdir, readFile } from "node:fs/promises";
import { delimiter, dirname, relative, resolve } from "node:path";
import { steeringPart } from "../../common/rules/rights/steering-files.ts";
import type { Os } from "../../platform/desktop.ts";
import { failedRun, type RunPlainly, type RunResult, runProgram } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";

const GIT_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/** Searched also when the user's PATH could not be read, as often happens to an app started from the Finder. */
const EXTRA_GIT_DIRS = ["/opt/homebrew/bin", "/usr/local/bin"];
/** Without it git takes any folder with `HEAD`, `objects` and `refs` for a repository, and a clone can bring one. */
const BARE_SETTING = "safe.bareRepository";
/** What git proposes, in any language. */
const TRUST_COMMAND = /git config .*safe\.directory.*/;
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
const EXCLUDES_HEADER = "# Added by Tamsel so its own files stay out of your diffs";

/** Where the user's own programs are. */
export interface UserPrograms {
  readonly os: Os;
  warmLoginPath(): Promise<string>;
  /** Empty when the PATH has no such program. */
  resolveExecutable(name: string, pathValue: string): string;
  runEnv(): Environment;
  newScratch(name: string): string;
}

interface GitOptions {
  /** 0 for a run that must never be stopped part way. */
  timeoutMs?: number;
  env?: Environment;
  /**
   * For a look that the app takes by itself. A repository that came in an archive brings its own settings and hooks,
   * and nothing that they name is started. The user's global filters still run.
   */
  onlyLooks?: boolean;
}

export type Git = ReturnType<typeof createGit>;

export function createGit(programs: UserPrograms, start: RunPlainly = runProgram) {
  /** Empty when there is none that runs. */
  async function findGit(): Promise<string> {
    const loginPath = await programs.warmLoginPath();
    if (programs.os === "win32") return programs.resolveExecutable("git", loginPath);

    // Without the developer tools a Mac's /usr/bin/git only opens the offer to install them.
    const onMac = programs.os === "darwin";
    const folders = [...loginPath.split(":"), ...EXTRA_GIT_DIRS].filter(
      (folder) => folder && !(onMac && resolve(folder) === "/usr/bin"),
    );
    const found = programs.resolveExecutable("git", folders.join(":"));
    if (found || !onMac) return found;

    const tools = await start(
      { command: "/usr/bin/xcode-select", args: ["-p"] },
      { timeoutMs: GIT_TIMEOUT_MS },
    );
    const toolsFolder = tools.ok ? tools.stdout.trim() : "";
    return toolsFolder && programs.resolveExecutable("git", `${toolsFolder}/usr/bin`);
  }

  async function runWith(folder: string, args: string[], options: GitOptions): Promise<RunResult> {
    const { timeoutMs = GIT_TIMEOUT_MS, env, onlyLooks } = options;
    const command = await findGit();
    if (!command || !folder) return failedRun(command ? "No folder was named." : "Git was not found.");
    const guard = onlyLooks ? await withoutOwnPrograms(folder) : {};
    if (!guard) return failedRun("The repository's settings could not be read.");
    return start(
      {
        command,
        args: ["-c", `${BARE_SETTING}=explicit`, ...args],
        cwd: folder,
        env: { ...programs.runEnv(), ...env, ...guard },
      },
      { timeoutMs, maxBytes: MAX_OUTPUT_BYTES },
    );
  }

  /** As variables, because `-c` can't name a filter that has "=" in its name. Null when git gave no answer. */
  async function withoutOwnPrograms(folder: string, further = NO_SETTINGS): Promise<Environment | null> {
    const isPlain = hasPlainSettings(folder);
    const own = isPlain ? [] : await ownProgramSettings(folder);
    if (!own) return null;
    const settings = [["core.hooksPath", "/dev/null"], ...own.map((name) => [name, ""]), ...further];
    const first = further === NO_SETTINGS ? Number(programs.runEnv().GIT_CONFIG_COUNT) || 0 : 0;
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
    // It looks into the repositories inside as well. This list would start such a program too.
    const files = await trackedFiles(folder, ":/");
    return !files || (await Promise.all(files.inner.map(namesPrograms))).includes(true);
  }

  /**
   * Of the folder's repository, as seen from the folder, with the repositories that it knows inside. Null when git gave no
   * answer. There may be a hundred thousand, and everybody waits while one looks at each.
   */
  async function trackedFiles(folder: string, ...which: string[]) {
    const { ok, stdout } = await run(folder, "ls-files", "-z", "--stage", ...which);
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

  function run(folder: string, ...args: string[]): Promise<RunResult> {
    return runWith(folder, args, {});
  }

  /** What git printed, untrimmed. Rejects with git's own words. */
  async function output(folder: string, args: string[], options: GitOptions = {}): Promise<string> {
    const { ok, stdout, stderr } = await runWith(folder, args, options);
    if (!ok) throw new Error(stderr.trim() || "Git took too long, or printed too much.");
    return stdout;
  }

  const lastWork = new Map<string, Promise<unknown>>();

  /** Begins when the work that was given for this folder before has ended. */
  function oneAtATime<Value>(folder: string, work: () => Promise<Value>): Promise<Value> {
    const done = (lastWork.get(folder) ?? Promise.resolve()).then(work, work);
    lastWork.set(folder, done);
    return done;
  }

  /** A bare repository counts too, and one of somebody else's, although git refuses to work in them. */
  async function isInRepository(folder: string): Promise<boolean> {
    const { ok, stderr } = await run(folder, "rev-parse", "--git-dir");
    return ok || stderr.includes(BARE_SETTING) || TRUST_COMMAND.test(stderr);
  }

  /**
   * Git works in no repository that belongs to another user, as on a shared disk, until the user has run a command. Tells
   * them so; empty where nothing is in the way.
   */
  async function whyRefused(folder: string): Promise<string> {
    const { stderr } = await run(folder, "rev-parse", "--git-dir");
    const [command] = TRUST_COMMAND.exec(stderr) ?? [];
    return command
      ? `This repository belongs to another user, so Git refuses to work in it. To allow that, run: ${command}`
      : "";
  }

  /** "HEAD" when it is detached; empty outside a repository and before the first commit. */
  async function currentBranch(folder: string): Promise<string> {
    const { ok, stdout } = await run(folder, "rev-parse", "--abbrev-ref", "HEAD");
    return ok ? stdout.trim() : "";
  }

  /**
   * Keeps the app's files out of the user's diffs through git's own list, never through `.gitignore`, which is the
   * user's. False when the folder is in no repository or the list can't be written.
   */
  async function ensureGitExcludes(folder: string, patterns: readonly string[]): Promise<boolean> {
    const common = await run(folder, "rev-parse", "--git-common-dir");
    if (!common.ok) return false;
    const file = resolve(folder, withoutLineEnd(common.stdout), "info", "exclude");
    // A git older than 2.38 doesn't know the setting about bare repositories.
    if ((await isLink(dirname(file))) || (await isLink(file))) return false;
    const text = await readFile(file, "utf8").catch(() => "");
    const lines = text.split("\n").map((line) => line.trim());
    const missing = patterns.filter((pattern) => !lines.includes(pattern));
    if (missing.length === 0) return true;

    const opening = text && !text.endsWith("\n") ? "\n" : "";
    try {
      await mkdir(dirname(file), { recursive: true });
      await appendFile(file, `${opening}${[EXCLUDES_HEADER, ...missing].join("\n")}\n`);
      return true;
    } catch {
      return false;
    }
  }

  return {
    /**
     * A new folder for an index, or for files to compare. Git heeds the settings of a repository that lies above them, so
     * nobody else may make one there.
     */
    newScratch: programs.newScratch,
    findGit,
    run,
    runWith,
    output,
    agentsLook,
    namesPrograms,
    steeringInside,
    oneAtATime,
    isInRepository,
    whyRefused,
    currentBranch,
    ensureGitExcludes,
  };
}

/** For a path that git printed. It is not trimmed, because a folder's name may end in a blank. */
export function withoutLineEnd(printed: string): string {
  return printed.replace(/\r?\n$/, "");
}

export async function isLink(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => null))?.isSymbolicLink() ?? false;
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
