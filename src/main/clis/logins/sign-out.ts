import { unlinkSync } from "node:fs";
import type { zpAgent } from "../../../common/contract/agents.ts";
import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { codeOf } from "../../base/files/whole-file.ts";
import { messageOf, type ReplyOf } from "../../base/page-registry.ts";
import { type RunResult, runProgram } from "../../base/programs/run-program.ts";
import type { AgentShell, Variables } from "../launch/index.ts";
import { locate, statusFor } from "./agent-auth.ts";
import { credentialFiles } from "./credential-files.ts";

type SignedOut = ReplyOf<typeof zpAgent.members.authLogout>;

/** Null for a CLI that has no such command. */
const LOGOUT_ARGS: Record<AgentCli, string[] | null> = {
  claude: ["auth", "logout"],
  codex: ["logout"],
  agy: null,
  grok: ["logout"],
  muse: ["logout"],
  kimi: null,
  opencode: ["auth", "logout"],
  cursor: ["logout"],
};

const LIMITS = { timeoutMs: 30_000, maxBytes: 1024 * 1024 };

/** Everything follows from the login's own variables, so no other login is touched. */
export async function logout(shell: AgentShell, cli: AgentCli, login: Variables): Promise<SignedOut> {
  const args = LOGOUT_ARGS[cli];
  if (!args) return deleteAll(credentialFiles(cli, shell.runEnv(login), shell.home));
  if (cli === "cursor" && !(await locate(shell, cli)).installed)
    return { ok: false, output: "Install Cursor before signing out." };

  // OpenCode has a key for each maker of models. Unless told which, it asks, and reports success if nobody
  // answers.
  const makers = cli === "opencode" ? (await statusFor(shell, cli, login)).account.split(", ") : [""];
  const runs: RunResult[] = [];
  for (const maker of makers) {
    const launch = shell.launchFor(CLI_FACTS[cli].command, maker ? [...args, maker] : args, login);
    if (!launch.ok) return launch;
    runs.push(await runProgram(launch, LIMITS));
  }
  const hasStayed = cli === "opencode" && (await statusFor(shell, cli, login)).loggedIn === true;
  const output = runs.map(({ stdout, stderr }) => stdout.trim() || stderr.trim()).join("\n");
  return { ok: !hasStayed && runs.every(({ ok }) => ok), output };
}

function deleteAll(files: string[]): SignedOut {
  try {
    for (const file of files) unlinkSync(file);
    return { ok: true, output: files.length > 0 ? "Signed out." : "Already signed out." };
  } catch (error) {
    return { ok: false, error: `Could not delete the saved login: ${codeOf(error) || messageOf(error)}` };
  }
}
