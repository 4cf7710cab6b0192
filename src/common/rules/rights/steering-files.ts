/**
 * Files and folders by which a program, or an agent with more rights, knows what to run. Below full access no agent
 * writes them unasked, also not one that may edit the project.
 */
import type { AgentCli } from "../../contract/records/clis.ts";

/** What each agent obeys as soon as it starts in a project. The others ask first, or wait until the user presses. */
const OBEYED: Readonly<Record<AgentCli, readonly string[]>> = {
  claude: [".claude"],
  codex: [".codex", ".agents"],
  opencode: [".opencode", "opencode.json", "opencode.jsonc"],
  cursor: [".cursor"],
  agy: [".gemini"],
  grok: [".grok"],
  kimi: [".kimi"],
  muse: [".muse"],
};

export const STEERING_FILES: readonly string[] = [
  ...[".git", ".husky", ".envrc", ".vscode", ".idea", ".devcontainer", ".mcp.json"],
  ...[".tamsel/chats", ".tamsel/jobs", ".tamsel/context", ".worktrees"],
  ...Object.values(OBEYED).flat(),
];

export function obeyedBy(cli: AgentCli): readonly string[] {
  return OBEYED[cli];
}

/** `path` is relative to the chat's folder. Some disks take upper and lower case for the same. */
export function steers(path: string): boolean {
  const parts = `/${path.replaceAll("\\", "/").toLowerCase()}/`;
  return STEERING_FILES.some((name) => parts.includes(`/${name}/`));
}
