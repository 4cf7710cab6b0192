/** The tools of each CLI that change nothing. A tool that isn't named here changes something. */
import type { AgentCli } from "../../contract/records/clis.ts";
import type { Effect } from "./rights.ts";

interface Tools {
  /**
   * Tools that only look. Some hand work to another agent, each of whose calls is checked by itself, or deal
   * with work that was allowed before.
   */
  looks: readonly string[];
  browses: readonly string[];
}

/** A CLI without a row is held by its own sandbox, or doesn't work below full access. */
const TOOLS: Partial<Record<AgentCli, Tools>> = {
  claude: {
    looks: [
      ...["Read", "Glob", "Grep", "Skill", "ToolSearch", "ReportFindings"],
      ...["Agent", "Task", "SendMessage", "ListAgents", "TaskOutput", "TaskStop", "BashOutput", "KillShell"],
      ...["TodoWrite", "TaskCreate", "TaskGet", "TaskList", "TaskUpdate"],
    ],
    // The browser is the app's own, and knows by itself what a chat that only reads may do there.
    browses: ["WebFetch", "WebSearch", "mcp__tamsel_browser__browser"],
  },
  opencode: {
    looks: ["read", "glob", "grep", "list", "todowrite", "todoread", "skill"],
    browses: ["webfetch", "websearch"],
  },
};

export function lookingTools(cli: AgentCli): readonly string[] {
  return TOOLS[cli]?.looks ?? [];
}

export function browsingTools(cli: AgentCli): readonly string[] {
  return TOOLS[cli]?.browses ?? [];
}

export function effectOfTool(cli: AgentCli, tool: string): Effect {
  if (lookingTools(cli).includes(tool)) return "looks";
  return browsingTools(cli).includes(tool) ? "browses" : "changes";
}
