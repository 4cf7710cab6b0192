/**
 * Files and folders by which a program, or an agent with more rights, knows what to run. Below full access no agent
 * writes them unasked, also not one that may edit the project.
 */
import type { AgentCli } from "../../contract/records/clis.ts";
import { holdsPath, pathFrom } from "../projects/folder-path.ts";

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

/**
 * Git starts what these files name at a commit or a push. A star stands for any part of a name, so lefthook's
 * local file counts in any form.
 */
const HOOKS = [
  ...[".git", ".husky", ".githooks", ".pre-commit-config.yaml"],
  ...["lefthook.*", ".lefthook.*", "lefthook-local.*", ".lefthook-local.*", ".config/lefthook*"],
];

/** mise asks the user once for each folder where one of these lies. It obeys `.tool-versions` without that. */
const MISE_FILES = [
  ...["mise.toml", ".mise.toml", "mise.*.toml", ".mise.*.toml", ".mise"],
  ...["mise/config*.toml", "mise/conf.d", ".config/mise", ".config/mise*.toml"],
];

/** A star stands for any part of a name. */
export const START_UP_FILES: readonly string[] = [
  ...[".hg", ...HOOKS],
  // These are obeyed by a shell that enters the folder, or by the programs that are started there.
  ...[".envrc", ".direnv", ".tool-versions", "rust-toolchain", "rust-toolchain.toml"],
  ...MISE_FILES,
  ...[".npmrc", ".yarnrc.yml", ".cargo/config.toml", ".cargo/config"],
  ...[".vscode", ".zed", ".idea", ".devcontainer", ".devcontainer.json", ".mcp.json"],
  ...[".tamsel/chats", ".tamsel/memory", ".tamsel/jobs", ".tamsel/context", ".worktrees"],
  ...Object.values(OBEYED).flat(),
];

/**
 * The folders among them that an agent would think of first. If one is missing, an empty one is made, since a
 * sandbox can only protect what is there.
 */
export const HELD_FOLDERS: readonly string[] = [
  ...[".claude", ".opencode", ".cursor", ".vscode", ".idea", ".zed"],
  ...[".husky", ".worktrees", ".tamsel/memory"],
];

/** Hidden folders that hold projects: the app's own, and those where programs for agents keep checkouts. */
const HIDDEN_PROJECT = /^\.tamsel(\/|$)|^(\.|\.[^/]+\/)worktrees\/./;

const SLASH = "[\\\\/]";
const START_UP = placesNamed(START_UP_FILES);

/** Finds such a file or folder, and everything in it. Capitals don't matter, as they don't on some disks. */
function placesNamed(names: readonly string[]): RegExp {
  const patterns = names.map((name) =>
    name.replaceAll(".", "\\.").replaceAll("/", SLASH).replaceAll("*", "[^\\\\/]*"),
  );
  return new RegExp(`^(.*?${SLASH})??(?:${patterns.join("|")})(?=${SLASH}|$)`, "isu");
}

/**
 * Whether a folder has more start-up files than anybody could list: it holds the home folder, or lies in a
 * hidden folder there, where the user's programs keep their settings.
 */
export function startsOthersEverywhere(folder: string, home: string): boolean {
  if (holdsPath(folder, home)) return true;
  const path = holdsPath(home, folder) ? pathFrom(home, folder).replaceAll("\\", "/") : "";
  return path.startsWith(".") && !HIDDEN_PROJECT.test(path);
}

/** `path` is relative to the chat's folder. */
export function startsOthers(path: string): boolean {
  return START_UP.test(path);
}
