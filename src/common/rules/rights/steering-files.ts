/**
 * Files and folders by which a program, or an agent with more rights, knows what to run. Below full access no agent
 * writes them unasked, also not one that may edit the project.
 */
export const STEERING_FILES: readonly string[] = [
  ...[".git", ".husky", ".envrc", ".vscode", ".idea", ".devcontainer"],
  ...[".claude", ".codex", ".agents", ".opencode", ".cursor", ".gemini", ".grok", ".kimi", ".muse"],
  ...["opencode.json", "opencode.jsonc", ".mcp.json"],
  ...[".tamsel/chats", ".tamsel/jobs", ".tamsel/context", ".worktrees"],
];

/** `path` is relative to the chat's folder. Some disks take upper and lower case for the same. */
export function steers(path: string): boolean {
  const parts = `/${path.replaceAll("\\", "/").toLowerCase()}/`;
  return STEERING_FILES.some((name) => parts.includes(`/${name}/`));
}
