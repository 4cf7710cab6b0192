/** The one place that decides how an agent CLI is started: as which program, and with which variables and PATH. */
import { mkdirSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import type { Answer } from "../../../common/contract/answers.ts";
import { CLI_FACTS, LOGIN_VARIABLES } from "../../../common/rules/clis/agent-clis.ts";
import type { Os } from "../../../platform/desktop.ts";
import { type Clock, systemClock } from "../../base/clock.ts";
import { newScratch, unpackedIn } from "../../base/files/scratch.ts";
import { type Environment, hostOs } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import { posixRules } from "./agent-shell-posix.ts";
import { windowsRules } from "./agent-shell-windows.ts";
import { cursorRefusal } from "./cursor-command.ts";
import { directLauncher, type Launcher } from "./launch-rules.ts";
import { createLoginPath, type LoginPath } from "./login-path.ts";
import { createProgramUpdates, type ProgramUpdates } from "./program-updates.ts";
import { withoutRefusedKey } from "./refused-key.ts";
import { stripInheritedAgentSession, type Variables, variablesOf } from "./session-markers.ts";
import { realWindowsComputer, type WindowsComputer } from "./windows-path.ts";

/** All it takes to start a process. */
export interface Launch {
  command: string;
  args: string[];
  env: Variables;
  /** The home folder, for a run without a folder of its own: several of these programs run what lies where they start. */
  cwd: string;
}

/**
 * `own` is always what a run adds (its login's variables, its chat's), never the whole environment. Nothing here
 * waits for the user's shell: await `warmLoginPath` before a start.
 */
export interface AgentShell extends Omit<LoginPath, "loginEnv">, ProgramUpdates {
  readonly os: Os;
  readonly home: string;
  /** How to start a CLI with these arguments, or why it must not be started. */
  launchFor(name: string, args: readonly string[], own?: Environment): Answer<Launch>;
  /**
   * A run's variables: what the user's set-up gives to a program, without the app's secrets and an outer
   * agent's markers, and then the run's own.
   */
  runEnv(own?: Environment): Variables;
  /** Empty when there is no such program. These two look on the user's PATH unless given another. */
  resolveExecutable(name: string, pathValue?: string): string;
  launcherFor(name: string, pathValue?: string): Launcher;
  /** Whether a version manager decides by the folder what runs by that name. */
  isChosenByFolder(name: string): boolean;
  /** Makes a folder for files that are run, or that an agent goes by. The caller removes it. */
  newScratch(name: string): string;
}

export interface AgentShellOptions {
  os?: Os;
  /** The app's own variables. */
  env?: Environment;
  home?: string;
  clock?: Clock;
  windows?: WindowsComputer;
  /** Where `newScratch` makes its folders. The app names one that no agent's sandbox may write to. */
  scratch?: string;
}

export function createAgentShell({
  os = hostOs(),
  env = process.env,
  home = (os !== "win32" && env.HOME) || homedir(),
  clock = systemClock,
  windows = realWindowsComputer(env, home),
  scratch = tmpdir(),
}: AgentShellOptions = {}): AgentShell {
  const given = stripInheritedAgentSession(env);
  const rules = os === "win32" ? windowsRules(windows) : posixRules({ env: given, home, clock });
  const { loginEnv, ...userPath } = createLoginPath(rules, given, clock);

  const pathFor = (own: Environment) => rules.mergePath(rules.pathOf(own), userPath.loginPath());

  /** Leaves one spelling of "PATH". With two in one environment, Windows would pick either. */
  function withPath(variables: Environment, pathValue: string): Variables {
    const others = variablesOf(variables, (name) => !rules.isPathName(name));
    return pathValue ? { ...others, PATH: pathValue } : others;
  }

  function runEnv(own: Environment = {}): Variables {
    // A login may have a home folder of its own. Variables that name another login's folder would lead the
    // run back to that login.
    const hasMovedHome = Boolean(own.HOME) && own.HOME !== home;
    const isWanted = (name: string) => !hasMovedHome || !LOGIN_VARIABLES.includes(name);
    return withPath({ ...variablesOf(loginEnv(), isWanted), ...own }, pathFor(own));
  }

  function launcherFor(name: string, pathValue = userPath.loginPath()): Launcher {
    const launcher = rules.launcherFor(name, pathValue);
    const error = name === CLI_FACTS.cursor.command && launcher.resolved && cursorRefusal(launcher.resolved);
    return error ? { ...directLauncher(name, launcher.resolved), error } : launcher;
  }

  const resolveExecutable = (name: string, pathValue = userPath.loginPath()) =>
    rules.resolveExecutable(name, pathValue);

  return {
    ...userPath,
    ...createProgramUpdates({ resolveExecutable, scratch, clock }),
    os,
    home,
    runEnv,
    launcherFor,
    newScratch: (name) => newScratch(scratch, name),
    isChosenByFolder: (name) => rules.isChosenByFolder?.(name, userPath.loginPath()) ?? false,
    resolveExecutable,

    launchFor(name, args, own = {}) {
      const launcher = launcherFor(name, pathFor(own));
      if (launcher.error) return { ok: false, error: launcher.error };
      const { command } = launcher;
      // Programs made with Bun unpack their libraries here. If the folder is missing, they run without them,
      // and say nothing.
      const BUN_TMPDIR = unpackedIn(scratch);
      attempt(() => mkdirSync(BUN_TMPDIR, { recursive: true, mode: 0o700 }));
      // Says that a shell has started it, as in a terminal. Otherwise bash takes an agent's pipes for a remote
      // login, and reads the user's `.bashrc` before each command. That could also bring a project's programs
      // back into a Planner's PATH.
      const SHLVL = "1";
      const isClaude = name === CLI_FACTS.claude.command;
      const hidden = isClaude ? withoutRefusedKey(loginEnv(), home, BUN_TMPDIR) : {};
      const env = runEnv({ BUN_TMPDIR, ...hidden, ...own, SHLVL });
      return { ok: true, command, args: [...launcher.args, ...args], env, cwd: home };
    },
  };
}
