/** The tools of each CLI that only look. A tool that isn't named here changes something. */
import type { AgentCli } from "../../contract/records/clis.ts";
import type { Effect } from "./rights.ts";

/**
 * Some hand work to another agent, whose every call comes to the gate by itself. A CLI without a row has no tools that
 * the app could tell apart: its own sandbox keeps it, or it doesn't work below full access.
 */
const LOOKING_TOOLS: Partial<Record<AgentCli, readonly string[]>> = {
  claude: ["Read", "Glob", "Grep", "WebFetch", "WebSearch", "Agent", "Skill", "ToolSearch", "TodoWrite"],
  opencode: ["read", "glob", "grep", "list", "todowrite", "todoread", "skill"],
};

export function lookingTools(cli: AgentCli): readonly string[] {
  return LOOKING_TOOLS[cli] ?? [];
}

export function effectOfTool(cli: AgentCli, tool: string): Effect {
  return lookingTools(cli).includes(tool) ? "looks" : "changes";
}
