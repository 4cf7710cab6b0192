/** What every update, repair and version query of an agent CLI runs through. */
import { failedRun, type RunResult, runProgram } from "../../base/run-program.ts";
import { type AgentCli, CLI_FACTS } from "../../rules/agents/agent-clis.ts";
import { type AgentShell, preserveAliasLine, quoteLine, verifyLauncher } from "../launch/index.ts";

export interface ShellRunner {
  /** Never rejects. A `timeoutMs` of 0 means no limit: an install that is stopped part way stays half written. */
  runShell(argv: [string, ...string[]], timeoutMs: number, options?: { input?: string }): Promise<RunResult>;
  /** Empty when the CLI doesn't tell. */
  versionOf(cli: AgentCli): Promise<string>;
}

export const NO_LIMIT = 0;
const VERSION_TIMEOUT_MS = 15_000;

/** `closing` ends the runs that have a limit. One without is left to finish. */
export function createShellRunner(shell: AgentShell, closing?: AbortSignal): ShellRunner {
  const runShell: ShellRunner["runShell"] = async ([name, ...args], timeoutMs, { input } = {}) => {
    const signal = timeoutMs === NO_LIMIT ? undefined : closing;
    if (closing?.aborted) return failedRun("Tamsel is quitting.");
    await shell.warmLoginPath();
    const env = shell.runEnv();
    const launcher = shell.launcherFor(name);
    if (launcher.error) return failedRun(launcher.error);

    let line = quoteLine([launcher.command, ...launcher.args, ...args]);
    if (name === CLI_FACTS.cursor.command) {
      const verdict = await verifyLauncher(launcher, env);
      if (!verdict.ok) return failedRun(verdict.error);
      if (args[0] === "update" && shell.os !== "win32") line = preserveAliasLine(line);
    }
    return runProgram({ ...shell.shellCommandFor(line), env }, { timeoutMs, input, signal });
  };

  return {
    runShell,
    async versionOf(cli) {
      // Muse has no version command: its launcher keeps it up to date itself.
      if (cli === "muse") return "";
      const { ok, stdout, stderr } = await runShell(
        [CLI_FACTS[cli].command, "--version"],
        VERSION_TIMEOUT_MS,
      );
      // A script that crashes prints its runtime's version.
      return ok ? parseVersion(`${stdout}\n${stderr}`) : "";
    },
  };
}

export function parseVersion(text: string): string {
  return /\d+\.\d+\.\d+[\w.-]*/.exec(text)?.[0] ?? "";
}

/** A stand-in doesn't count: it has no updates, and what it says of models is not worth keeping. */
export function isInstalled(shell: AgentShell, cli: AgentCli): boolean {
  const program = shell.resolveExecutable(CLI_FACTS[cli].command);
  return program !== "" && !shell.isStandIn(program);
}
