/** Finding git, and the few things that the app asks of it about a folder. */
import { existsSync } from "node:fs";
import { appendFile, mkdir, readFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { Os } from "../../platform/desktop.ts";
import { withoutLineEnd } from "../base/files/lines.ts";
import { isLink } from "../base/files/links.ts";
import { failedRun, type RunPlainly, type RunResult, runProgram } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";
import { repositoriesLastFound } from "./repositories-inside.ts";
import { BARE_SETTING, createRepositoryPrograms } from "./repository-programs.ts";

const GIT_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/** Searched also when the user's PATH could not be read, as often happens to an app started from the Finder. */
const EXTRA_GIT_DIRS = ["/opt/homebrew/bin", "/usr/local/bin"];
/** The command that git proposes, in any language. */
const TRUST_COMMAND = /git config .*safe\.directory.*/;
const EXCLUDES_HEADER = "# Added by Tamsel so its own files stay out of your diffs";

/** Where the user's own programs are. */
export interface UserPrograms {
  readonly os: Os;
  readonly home: string;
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
  const { withoutOwnPrograms, ...repositoryPrograms } = createRepositoryPrograms({
    home: programs.home,
    run,
    runEnv: () => programs.runEnv(),
  });

  /** The path of a git that runs, or empty. */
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
        // A filter of the user's may be a Python program, which would look for modules in the folder.
        env: { ...programs.runEnv(), ...env, ...guard, ...(onlyLooks && { PYTHONSAFEPATH: "1" }) },
      },
      { timeoutMs, maxBytes: MAX_OUTPUT_BYTES },
    );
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

  /** Runs the work given for one folder one after the other. */
  function oneAtATime<Value>(folder: string, work: () => Promise<Value>): Promise<Value> {
    const done = (lastWork.get(folder) ?? Promise.resolve()).then(work, work);
    lastWork.set(folder, done);
    return done;
  }

  /** A bare repository counts too, and one of somebody else's, although git refuses to work in them. */
  async function isInRepository(folder: string): Promise<boolean> {
    const { ok, stderr } = await run(folder, "rev-parse", "--git-dir");
    // A git that was stopped for taking too long has said nothing.
    return ok || !stderr || stderr.includes(BARE_SETTING) || TRUST_COMMAND.test(stderr);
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
    if (isLink(dirname(file)) || isLink(file)) return false;
    const text = await readFile(file, "utf8").catch(() => "");
    const lines = text.split("\n").map((line) => line.trim());
    const missing = patterns.filter((pattern) => !lines.includes(pattern));
    if (missing.length === 0) return true;

    const opening = text && !text.endsWith("\n") ? "\n" : "";
    try {
      // Makes only this one folder: a project that was moved in the meantime must not come back.
      if (!existsSync(dirname(file))) await mkdir(dirname(file));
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
    ...repositoryPrograms,
    withoutOwnPrograms,
    repositoriesLastFound: repositoriesLastFound(programs.home),
    oneAtATime,
    isInRepository,
    whyRefused,
    currentBranch,
    ensureGitExcludes,
  };
}
