import type { AgentCli } from "../../contract/records/clis.ts";

export type { AgentCli };

export interface CliFacts {
  /** The name people see. */
  label: string;
  /** The program's name on the PATH. */
  command: string;
  /** The variable that moves the CLI's configuration folder, and its login with it. */
  loginVariable: string;
}

export const CLI_FACTS: Readonly<Record<AgentCli, CliFacts>> = {
  claude: { label: "Claude Code", command: "claude", loginVariable: "CLAUDE_CONFIG_DIR" },
  codex: { label: "Codex", command: "codex", loginVariable: "CODEX_HOME" },
  agy: { label: "Agy", command: "agy", loginVariable: "HOME" },
  grok: { label: "Grok", command: "grok", loginVariable: "GROK_HOME" },
  muse: { label: "Muse Code", command: "muse", loginVariable: "XDG_CONFIG_HOME" },
  kimi: { label: "Kimi Code", command: "kimi", loginVariable: "KIMI_CODE_HOME" },
  opencode: { label: "OpenCode", command: "opencode", loginVariable: "OPENCODE_CONFIG_DIR" },
  // Cursor also installs itself as plain `agent`, but so does Grok.
  cursor: { label: "Cursor", command: "cursor-agent", loginVariable: "CURSOR_CONFIG_DIR" },
};

/** The agent CLIs the app runs, in the order every list shows them. */
export const AGENT_CLIS = Object.keys(CLI_FACTS) as readonly AgentCli[];

/** The variables that decide which login a CLI runs on. */
export const LOGIN_VARIABLES: readonly string[] = [
  ...AGENT_CLIS.map((cli) => CLI_FACTS[cli].loginVariable),
  // OpenCode keeps its credentials under the first, and on Windows agy finds its home by the second.
  "XDG_DATA_HOME",
  "USERPROFILE",
];

/** Whether its process can be started before the message is there. */
export function keepsProcess(cli: AgentCli | ""): boolean {
  return cli === "claude" || cli === "codex" || cli === "agy";
}

/** Whether it has a shell in Planner, and with that the app's commands. */
export function plansWithShell(cli: AgentCli | ""): boolean {
  return cli !== "opencode" && cli !== "muse";
}

export function isAgentCli(value: unknown): value is AgentCli {
  return AGENT_CLIS.some((cli) => cli === value);
}

/** A record with one entry for each CLI, in their order. */
export function perCli<Value>(entryFor: (cli: AgentCli) => Value): Record<AgentCli, Value> {
  return Object.fromEntries(AGENT_CLIS.map((cli) => [cli, entryFor(cli)])) as Record<AgentCli, Value>;
}

/** A choice id is the CLI's id, a colon and the model's id, which may hold colons itself. */
export function splitChoiceId(choiceId: string): { cli: AgentCli; model: string } | null {
  const colon = choiceId.indexOf(":");
  const cli = choiceId.slice(0, Math.max(colon, 0));
  return isAgentCli(cli) ? { cli, model: choiceId.slice(colon + 1) } : null;
}

/** Empty for a choice id that names no CLI. */
export function cliOf(choiceId: string): AgentCli | "" {
  return splitChoiceId(choiceId)?.cli ?? "";
}

/**
 * The maker of models that a choice id of OpenCode names. OpenCode has a key for each maker: when one refuses
 * its key or has set a limit, the others still work.
 */
export function makerIn(choiceId: string): string | undefined {
  return /^opencode:([^/]+)\//.exec(choiceId)?.[1];
}
