/** A chat's approval level. The composer's menu and the turn's run decide from this one table. */
import type { AgentCli, ApprovalLevel } from "../../contract/records/clis.ts";
import { textOf } from "../loose-json.ts";

/** In the menu's order. */
export const LEVELS: readonly ApprovalLevel[] = ["ask", "auto", "full"];
const DEFAULT_LEVEL: ApprovalLevel = "full";

export const LABELS: Readonly<Record<ApprovalLevel, string>> = {
  ask: "Ask for approval",
  auto: "Approve for me",
  full: "Full access",
};

/** The page store's key of the level that was chosen last, which new chats have. */
export const LAST_APPROVAL_KEY = "tamsel.agent.lastApprovalLevel";

const FULL_WHY = "Runs every action without asking";

/** What each level below full access means with a CLI. One without words for a level can't offer it. */
interface LevelWords {
  name: string;
  ask?: string;
  auto?: string;
  unavailable?: string;
}

const AGENTS: Readonly<Record<AgentCli, LevelWords>> = {
  claude: {
    name: "Claude",
    ask: "Asks before it changes something or goes on the web",
    auto: "Runs safe actions and blocks risky ones, then asks if it keeps being blocked",
  },
  codex: {
    name: "Codex",
    ask: "Asks before leaving this project or using the internet",
    auto: "Codex reviews each request itself and never asks",
  },
  agy: { name: "Agy", unavailable: "Not available for Agy yet" },
  grok: {
    name: "Grok",
    ask: "Asks before it changes something or goes on the web. Deny ends its turn",
    auto: "Runs safe actions and blocks risky ones without asking",
  },
  muse: {
    name: "Muse",
    ask: "Asks before every command and file change",
    auto: "Muse reviews each action and asks only when it is unsure",
  },
  kimi: {
    name: "Kimi",
    ask: "Asks before commands, and before edits outside a git project",
    auto: "Asks only before risky commands and sensitive files",
  },
  opencode: {
    name: "OpenCode",
    ask: "Asks before it changes something or goes on the web. Deny ends its turn",
    auto: "Runs actions OpenCode allows and still asks when its own rules say so",
  },
  cursor: {
    name: "Cursor",
    ask: "Asks before actions that need permission",
    auto: "Cursor reviews actions and asks when it is unsure",
  },
};

/**
 * Used until the first list of models has arrived. A level that is chosen before that counts for whichever
 * agent the chat gets.
 */
const NOT_KNOWN_YET: LevelWords = {
  name: "The agent",
  ask: "Asks before actions that need permission",
  auto: "Leaves the choice to the agent's own check",
};

export interface LevelRow {
  id: ApprovalLevel;
  label: string;
  why: string;
  disabled: boolean;
}

/** The short name that the approval menu and the card show. */
export function nameOf(cli: string | undefined): string {
  return wordsOf(cli)?.name ?? "The agent";
}

/** No word means the default level. An unknown one may have meant any, so it counts as the strictest. */
export function normalizeLevel(level: unknown): ApprovalLevel {
  const wanted = textOf(level).trim().toLowerCase();
  return wanted ? (LEVELS.find((known) => known === wanted) ?? "ask") : DEFAULT_LEVEL;
}

export function stricterLevel(one: unknown, other: unknown): ApprovalLevel {
  const levels = [normalizeLevel(one), normalizeLevel(other)];
  return LEVELS.find((level) => levels.includes(level)) ?? "ask";
}

export function supports(cli: string | undefined, level: unknown): boolean {
  const wanted = normalizeLevel(level);
  return wanted === "full" || Boolean(wordsOf(cli)?.[wanted]);
}

/**
 * Why this CLI doesn't work at this level, or empty when it does. A CLI that can't keep to a level must not
 * run at a laxer one, which would allow more than the user has.
 */
export function levelObjection(cli: string | undefined, level: unknown): string {
  if (supports(cli, level)) return "";
  return `${nameOf(cli)} can't work at "${LABELS[normalizeLevel(level)]}". Choose another agent, Planner or Full access.`;
}

export function levelsFor(cli: string | undefined): LevelRow[] {
  const words = cli ? wordsOf(cli) : NOT_KNOWN_YET;
  return LEVELS.map((id) => {
    const why = id === "full" ? FULL_WHY : words?.[id];
    return {
      id,
      label: LABELS[id],
      why: why ?? words?.unavailable ?? "Not available for this agent",
      disabled: !why,
    };
  });
}

function wordsOf(cli: string | undefined): LevelWords | undefined {
  return Object.entries(AGENTS).find(([id]) => id === cli)?.[1];
}
