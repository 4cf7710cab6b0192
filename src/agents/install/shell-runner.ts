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

const VERSION_TIMEOUT_MS = 15_000;

export function createShellRunner(shell: AgentShell): ShellRunner {
  const runShell: ShellRunner["runShell"] = async ([name, ...args], timeoutMs, { input } = {}) => {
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
    return runProgram({ ...shell.shellCommandFor(line), env }, { timeoutMs, input });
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
