import { fieldsOf, parseJson, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { runGuarded } from "../base/programs/orphan-guard.ts";
import { type AgentShell, CLAUDE_LIST_QUESTION } from "../clis/index.ts";
import type { ClaudeCommand } from "./merge.ts";

const TIMEOUT_MS = 15_000;

/** Claude names its commands in the same answer as its models. Null when it is missing or gives no list. */
export async function fetchClaudeCommands(
  shell: AgentShell,
  cwd: string,
  signal: AbortSignal,
): Promise<ClaudeCommand[] | null> {
  const { args, input } = CLAUDE_LIST_QUESTION;
  await shell.warmLoginPath();
  const launch = shell.launchFor("claude", args);
  if (!launch.ok) return null;
  const { stdout } = await runGuarded({ ...launch, cwd }, { input, signal, timeoutMs: TIMEOUT_MS });
  const answer = stdout
    .split("\n")
    .map((line) => fieldsOf(parseJson(line)))
    .find(({ type }) => type === "control_response");
  const { commands } = fieldsOf(fieldsOf(answer?.response).response);
  if (!Array.isArray(commands)) return null;
  return recordsOf(commands).map(({ name, description }) => ({
    name: textOf(name),
    description: textOf(description),
  }));
}
