import { connectorOf } from "./tool-presentation.ts";

const AGENT_TOOL_PHRASES: ReadonlyMap<string, string> = new Map([
  ["Bash", "Running a command"],
  ["BashOutput", "Checking a command"],
  ["KillShell", "Stopping a command"],
  ["KillBash", "Stopping a command"],
  ["Read", "Reading a file"],
  ["Edit", "Editing a file"],
  ["MultiEdit", "Editing a file"],
  ["Write", "Writing a file"],
  ["NotebookEdit", "Editing a notebook"],
  ["Grep", "Searching the code"],
  ["Glob", "Finding files"],
  ["LS", "Listing files"],
  ["WebFetch", "Reading a web page"],
  ["WebSearch", "Searching the web"],
  ["Agent", "Starting a helper agent"],
  ["Task", "Starting a helper agent"],
  ["TodoWrite", "Updating its plan"],
  ["Skill", "Using a skill"],
  ["ToolSearch", "Loading tools"],
]);

/** Claude Code puts this before the names of the connectors it hosts. */
const HOSTED_PREFIX = /^claude_ai_/;

/** What a helper agent is doing, told by the tool it calls. */
export function agentToolPhrase(tool: string): string {
  const name = tool.trim();
  if (!name) return "";
  const server = connectorOf(name)?.replace(HOSTED_PREFIX, "").replaceAll("_", " ");
  return AGENT_TOOL_PHRASES.get(name) ?? `Using ${server || name}`;
}
