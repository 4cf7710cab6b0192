/** macOS and Linux: the user's own shell is asked for their PATH, and runs the launch line. */
import { basename } from "node:path";
import { LOGIN_VARIABLES } from "../../../common/rules/clis/agent-clis.ts";
import type { Clock } from "../../base/clock.ts";
import { runProgram } from "../../base/run-program.ts";
import type { Environment } from "../../base/system.ts";
import { withAgentDirs } from "./install-folders.ts";
import { directLauncher, type LaunchRules } from "./launch-rules.ts";
import { nodeRuntimeFor } from "./node-runtime.ts";
import { shellQuote, withPathExport } from "./posix-line.ts";
import { mergePath, resolveExecutable } from "./posix-path.ts";

export interface PosixComputer {
  env: Environment;
  home: string;
  clock: Clock;
}

const PLAIN_SHELL = "/bin/sh";
const POSIX_SHELLS = new Set(["sh", "bash", "zsh", "ksh", "ksh93", "mksh", "dash", "ash"]);

/**
 * Interactive first: that is when zsh reads the file in which version managers set themselves up. The flags are
 * separate words because csh takes no others.
 */
const PATH_ATTEMPTS = [["-i", "-l"], ["-i"], ["-l"], []];
const ATTEMPT_LIMIT_MS = 15_000;

export function posixRules({ env, home, clock }: PosixComputer): LaunchRules {
  /** A shell that isn't there would fail every launch, and many a Linux has no zsh. */
  const shellFor = () => resolveExecutable(env.SHELL || "/bin/zsh", env.PATH ?? "") || PLAIN_SHELL;

  return {
    pathOf: (variables) => variables.PATH ?? "",
    isPathName: (name) => name === "PATH",
    mergePath,
    resolveExecutable,
    withAgentDirs: (pathValue) => withAgentDirs(pathValue, home),

    async resolveLoginPath(signal) {
      for (const flags of PATH_ATTEMPTS) {
        // The whole environment is printed because shells disagree on how `$PATH` expands.
        const { stdout } = await runProgram(
          { command: shellFor(), args: [...flags, "-c", "/usr/bin/env"], env: { ...env, HOME: home } },
          { timeoutMs: ATTEMPT_LIMIT_MS, clock, signal },
        );
        const found = pathInOutput(stdout);
        if (found) return withAgentDirs(found, home);
        if (signal.aborted) break;
      }
      return "";
    },

    launcherFor(name, pathValue) {
      const resolved = resolveExecutable(name, pathValue);
      const node = resolved && nodeRuntimeFor(resolved, pathValue);
      if (!node) return directLauncher(name, resolved);
      return { command: node.runtime, args: [...node.flags, resolved], resolved, runtime: node.runtime };
    },

    shellCommandFor(line, pathValue, own) {
      // A login shell builds its PATH anew before it reads the line, with the system's folders first.
      const guarded = withPathExport(line, pathValue);
      const shell = shellFor();
      const hasMovedHome = Boolean(own.HOME) && own.HOME !== home;
      if (hasMovedHome || !POSIX_SHELLS.has(basename(shell)))
        return { command: PLAIN_SHELL, args: ["-c", guarded] };
      return { command: shell, args: ["-lc", loginExports(own) + guarded] };
    },
  };
}

/** Many a start-up file sets `XDG_CONFIG_HOME` or the like, and would put the run on another login than its own. */
function loginExports(own: Environment): string {
  return LOGIN_VARIABLES.map((name) => own[name] && `export ${name}=${shellQuote(own[name])}; `)
    .filter(Boolean)
    .join("");
}

/** The last line counts: a start-up file may print anything before it. */
function pathInOutput(output: string): string {
  const line = output.split("\n").findLast((printed) => printed.startsWith("PATH="));
  return line?.slice("PATH=".length).trim() ?? "";
}
