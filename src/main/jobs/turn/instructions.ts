/** What every thread is told once about the app's tools. */
import type { AgentCli } from "../../../common/contract/records/clis.ts";
import { CHOICES_INSTRUCTIONS } from "../../../common/rules/answers/agent-choices.ts";
import { plansWithShell } from "../../../common/rules/clis/agent-clis.ts";
import type { AgentCommand } from "../../tools/index.ts";

const SUBAGENTS: Partial<Record<AgentCli | "", { start?: string; message: string }>> = {
  claude: {
    start: "Claude Code: the Agent tool with run_in_background",
    message: "Claude Code: SendMessage",
  },
  codex: {
    start: "Codex: spawn an agent and do not wait for it",
    message: "Codex: send_message, or followup_task once the helper has finished",
  },
  grok: { start: "Grok: spawn_subagent with run_in_background", message: "Grok: send_subagent_message" },
  agy: { message: "agy: send_message" },
};

interface Audience {
  cli: AgentCli | "";
  onlyReads: boolean;
  root: string;
  /** The agent commands that this agent has. */
  commands: readonly AgentCommand[];
}

export function threadInstructions({ cli, onlyReads, root, commands }: Audience): string {
  const canRun = !onlyReads || plansWithShell(cli);
  const takesMcp = cli === "claude" || cli === "codex";
  const lines = commands.flatMap(({ told, toldForMcp }) => (takesMcp && toldForMcp) || told || []);
  const list = canRun ? lines.map((line) => `\n- ${line}`).join("") : "";
  return [
    list && `\nTamsel tools, all on your PATH; run \`<command> help\` before first use:${list}`,
    onlyReads ? "" : jobInstructions(root, cli),
    CHOICES_INSTRUCTIONS,
  ].join("");
}

function jobInstructions(root: string, cli: AgentCli | ""): string {
  const rules = [
    "Run commands expected to finish within one minute directly and wait for them, including checks, cleanup, installs, builds and retries.",
    "Only a command expected to take longer than one minute is a job: tamsel-job start --key <stable-key> --label '<short name>' --command '<shell command>' --verify '<command that checks the result>'.",
    "Never start as a job what you may not run directly.",
    "Make it print progress lines; Tamsel shows the latest.",
    "After 5 minutes without output or CPU use it is stopped: add --stall-minutes 0 if a database, a container or another computer does the work.",
    "A server that must keep running is a background task: start it with --background --url http://127.0.0.1:<port>/.",
    "After starting a job, end your turn with a short note: Tamsel waits without model calls and resumes you with the result. Do not poll, sleep or use nohup.",
    "When the user must act first, say so and end with a question; Tamsel hands the chat back and keeps the job running.",
    "The same key reattaches and never reruns; for a longer retry use a new key with --retry-of <old key>.",
    `Inspect jobs with tamsel-job list, status, tail and cancel (records: ${root}).`,
    "Claim success only when the status is succeeded and the verify command passed.",
  ];
  const how = (words: string | undefined) => (words ? ` (${words})` : "");
  const { start, message } = SUBAGENTS[cli] ?? {};
  const subagents = `Subagents: run long subagents in the background${how(start)}; you are resumed with their result. When the user writes about a subagent's work, pass the message to it${how(message)} and say which one got it.`;
  return `\n\nTamsel long-running jobs:\n${rules.join(" ")}\n${subagents}\n`;
}
