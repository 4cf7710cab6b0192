/** macOS and Linux: the user's own shell is asked which variables it gives to a program. */
import { existsSync } from "node:fs";
import type { Clock } from "../../base/clock.ts";
import { KILL_GRACE_MS } from "../../base/programs/process-group.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";
import { AGENT_BINARIES } from "./agent-binaries.ts";
import { withAgentDirs } from "./install-folders.ts";
import { directLauncher, type LaunchRules, type LoginSetup } from "./launch-rules.ts";
import { nodeRuntimeFor } from "./node-runtime.ts";
import { mergePath, resolveExecutable } from "./posix-path.ts";
import { type Variables, withoutPlaceNotes } from "./session-markers.ts";
import { createVersionManagers, managerOf } from "./version-managers.ts";

export interface PosixComputer {
  env: Environment;
  home: string;
  clock: Clock;
}

const PLAIN_SHELL = "/bin/sh";
const OF_THE_APP = new Set([...AGENT_BINARIES, "git"]);

/**
 * Interactive first: that is when zsh reads the file in which version managers set themselves up. The flags are
 * separate words because csh takes no others.
 */
const ATTEMPTS = [["-i", "-l"], ["-i"], ["-l"], []];
const ATTEMPT_LIMIT_MS = 15_000;

/**
 * Prints the shell's variables. The first command marks the end of what the start-up files have printed. The
 * last is for systems whose `env` knows no `-0`. Any shell reads this line, csh and fish too.
 */
const TELL_VARIABLES = "/usr/bin/env -i -0 TAMSEL=; /usr/bin/env -0 || /usr/bin/env";

export function posixRules({ env, home, clock }: PosixComputer): LaunchRules {
  /** A shell that isn't there can tell nothing, and many a Linux has no zsh. */
  const shell = () => resolveExecutable(env.SHELL || "/bin/zsh", env.PATH ?? "") || PLAIN_SHELL;

  const managers = createVersionManagers(home, clock);
  /** The ssh-agent that start-up files have started. If they know of it, they don't start another, which would stay. */
  let sshAgent: Variables = {};

  async function askShell(signal: AbortSignal): Promise<LoginSetup | null> {
    const known = existsSync(sshAgent.SSH_AUTH_SOCK ?? "") ? sshAgent : {};
    for (const flags of ATTEMPTS) {
      // Asked in the home folder. In another one, the start-up files might choose that folder's versions.
      const { stdout } = await runProgram(
        {
          command: shell(),
          args: [...flags, "-c", TELL_VARIABLES],
          env: { ...env, ...known, HOME: home },
          cwd: home,
        },
        // With time to end: start-up files such as pyenv's hold a lock, for which later terminals would wait.
        { timeoutMs: ATTEMPT_LIMIT_MS, clock, signal, graceMs: KILL_GRACE_MS },
      );
      const variables = withoutPlaceNotes(variablesIn(stdout));
      if (variables.PATH) {
        // One that they only name, such as a password manager's, has no process id. The user may take it out again.
        const { SSH_AUTH_SOCK = "", SSH_AGENT_PID = "" } = variables;
        const isStarted = SSH_AGENT_PID !== "" && SSH_AGENT_PID !== env.SSH_AGENT_PID;
        sshAgent = isStarted ? { SSH_AUTH_SOCK, SSH_AGENT_PID } : {};
        return { path: withAgentDirs(variables.PATH, home), variables };
      }
      if (signal.aborted) break;
    }
    return null;
  }

  return {
    pathOf: (variables) => variables.PATH ?? "",
    isPathName: (name) => name === "PATH",
    mergePath,
    // Other programs are for the user to choose, also by the folder.
    resolveExecutable: (name, pathValue) =>
      OF_THE_APP.has(name) ? managers.find(name, pathValue) : resolveExecutable(name, pathValue),
    withAgentDirs: (pathValue) => withAgentDirs(pathValue, home),

    readLogin: askShell,
    managers,
    isChosenByFolder: (name, pathValue) => managerOf(resolveExecutable(name, pathValue)) !== "",

    launcherFor(name, pathValue) {
      const resolved = managers.find(name, pathValue);
      const node = resolved ? nodeRuntimeFor(resolved, () => managers.find("node", pathValue)) : undefined;
      const missing = !resolved ? name : node && !node.runtime ? "node" : "";
      if (missing && resolveExecutable(missing, pathValue)) {
        managers.doubt();
        return {
          ...directLauncher(name, ""),
          error: `Your version manager names no ${missing} for your home folder`,
        };
      }
      if (!node?.runtime) return directLauncher(name, resolved);
      return { command: node.runtime, args: [...node.flags, resolved], resolved };
    },
  };
}

/**
 * Reads what `TELL_VARIABLES` prints. Without null characters between the variables, only lines that begin
 * one are read, and the last of each name counts.
 */
function variablesIn(output: string): Variables {
  const marked = output.split("\0").slice(1, -1);
  const entries = (marked.length > 0 ? marked : output.split("\n")).flatMap((entry) => {
    const [, name, value] = /^([^=\s]+)=(.*)$/s.exec(entry) ?? [];
    return name ? [[name, marked.length > 0 ? value : value?.trim()]] : [];
  });
  return Object.fromEntries(entries);
}
