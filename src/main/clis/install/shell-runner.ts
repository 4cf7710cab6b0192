/** What every update, repair and version query of an agent CLI runs through. */

import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Clock } from "../../base/clock.ts";
import { temporaryIn } from "../../base/files/scratch.ts";
import { runGuarded } from "../../base/programs/orphan-guard.ts";
import { runLasting } from "../../base/programs/run-lasting.ts";
import { failedRun, type Program, type RunResult } from "../../base/programs/run-program.ts";
import { messageOf } from "../../base/thrown.ts";
import {
  type AgentShell,
  preserveAliasLine,
  quoteLine,
  updateFolder,
  verifyLauncher,
} from "../launch/index.ts";

type Words = [string, ...string[]];

/** None of them rejects. */
export interface ShellRunner {
  /** Runs a command that only asks something. It ends with the app. */
  runShell(argv: Words, timeoutMs: number): Promise<RunResult>;
  /**
   * Runs a command that writes a CLI's files. If it were stopped part way, it might leave them half written.
   * So neither the quit nor a slow connection ends it. Only one that must be hanging is ended, because it
   * holds the lock that every install waits for.
   */
  runInstall(argv: Words): Promise<RunResult>;
  /** Empty when the CLI doesn't tell. */
  versionOf(cli: AgentCli): Promise<string>;
}

/** After this time a command must be hanging: the next round of updates is due. */
const HANGS_AFTER_HOURS = 6;
const HANGS_AFTER_MS = HANGS_AFTER_HOURS * 3_600_000;
const VERSION_TIMEOUT_MS = 15_000;

export function createShellRunner(shell: AgentShell, clock: Clock, closing?: AbortSignal): ShellRunner {
  const runShell: ShellRunner["runShell"] = (argv, timeoutMs) =>
    run(argv, (program) => runGuarded(program, { timeoutMs, signal: closing }));

  async function run(
    [name, ...args]: Words,
    start: (program: Program) => Promise<RunResult>,
  ): Promise<RunResult> {
    if (closing?.aborted) return failedRun("Tamsel is quitting.");
    await shell.warmLoginPath();
    const place = { env: shell.runEnv(), cwd: shell.home };
    const launcher = shell.launcherFor(name);
    if (launcher.error) return failedRun(launcher.error);

    let program: Program = { command: launcher.command, args: [...launcher.args, ...args], ...place };
    if (name === CLI_FACTS.cursor.command) {
      const verdict = await verifyLauncher(launcher, place);
      if (!verdict.ok) return failedRun(verdict.error);
      if (args[0] === "update" && shell.os !== "win32") {
        const line = preserveAliasLine(quoteLine([program.command, ...program.args]));
        program = { command: "/bin/sh", args: ["-c", line], ...place };
      }
    }
    return start(program);
  }

  return {
    runShell,
    async runInstall(argv) {
      const tooLong = new AbortController();
      const cancelLimit = clock.after(HANGS_AFTER_MS, () => tooLong.abort());
      const result = await run(argv, (program) => {
        // The updater's temporary files lie where no agent's sandbox may write, because what it unpacks
        // becomes the program.
        const folder = shell.newScratch(updateFolder(argv[0]));
        const env = { ...program.env, ...temporaryIn(folder) };
        return runLasting({ ...program, env }, { signal: tooLong.signal, limitMs: HANGS_AFTER_MS, folder });
      }).catch((error) => failedRun(messageOf(error)));
      cancelLimit();
      if (!tooLong.signal.aborted) return result;
      const ended = `Stopped after ${HANGS_AFTER_HOURS} hours with no result.`;
      return { ...result, stderr: `${result.stderr}\n${ended}` };
    },
    async versionOf(cli) {
      // Muse has no version command: its launcher keeps it up to date itself.
      if (cli === "muse") return "";
      const { ok, stdout, stderr } = await runShell(
        [CLI_FACTS[cli].command, "--version"],
        VERSION_TIMEOUT_MS,
      );
      // Only after a good exit, since a script that crashes prints its runtime's version.
      return ok ? parseVersion(`${stdout}\n${stderr}`) : "";
    },
  };
}

export function parseVersion(text: string): string {
  return /\d+\.\d+\.\d+[\w.-]*/.exec(text)?.[0] ?? "";
}

export function isInstalled(shell: AgentShell, cli: AgentCli): boolean {
  return shell.resolveExecutable(CLI_FACTS[cli].command) !== "";
}
