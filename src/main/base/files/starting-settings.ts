import { existsSync } from "node:fs";
import { basename, dirname, join, matchesGlob, relative } from "node:path";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { isFields } from "../../../common/rules/loose-json.ts";
import { namesIn } from "./folder-entries.ts";
import { upwardsInCheckout } from "./folders-above.ts";
import { readJsonFile } from "./whole-file.ts";

/** Nobody has tried what the agents with these obey. */
const UNTRIED = [".env", "extensions", "hooks", "plugins", "*.{json,toml}"];

/**
 * By these an agent starts programs, or sends its requests elsewhere, as soon as it starts in a folder. What else lies in
 * the agents' folders is words, and scripts that run only when an agent calls them, as it may call any of the project's.
 */
const STARTING: Readonly<Record<AgentCli, readonly string[]>> = {
  claude: [".claude/settings.json", ".claude/settings.local.json"],
  codex: [".codex/*.{json,toml}"],
  opencode: [
    ...["opencode.json", "opencode.jsonc", ".opencode/opencode.json", ".opencode/opencode.jsonc"],
    ...[".opencode/plugin/*", ".opencode/plugins/*", ".opencode/tool/*", ".opencode/tools/*"],
    // By this one it installs a package there, and sends along whatever variable that names.
    ".opencode/.npmrc",
  ],
  cursor: [".cursor/cli.json", ".cursor/hooks.json", ".cursor/mcp.json"],
  agy: UNTRIED.map((name) => `.gemini/${name}`),
  grok: UNTRIED.map((name) => `.grok/${name}`),
  kimi: UNTRIED.map((name) => `.kimi/${name}`),
  muse: UNTRIED.map((name) => `.muse/${name}`),
};

/** They only choose, allow or forbid. */
const HARMLESS = [
  "$schema",
  "alwaysThinkingEnabled",
  "attribution",
  "includeCoAuthoredBy",
  "model",
  "outputStyle",
  "permission",
  "permissions",
];

/** As paths from the folder. Without the user's own in the home folder. */
export function startingSettingsIn(folder: string, cli: AgentCli, { home }: { home: string }): string[] {
  // Claude looks only where it starts, the others as far up as the checkout's top.
  const folders = cli === "claude" ? [folder] : upwardsInCheckout(folder);
  return folders
    .filter((each) => each !== home)
    .flatMap((each) => STARTING[cli].flatMap((name) => lyingAt(join(each, name))))
    .filter((path) => !isHarmless(path))
    .map((path) => relative(folder, path));
}

/** The last part of the path may stand for several. */
function lyingAt(path: string): string[] {
  const [folder, names] = [dirname(path), basename(path)];
  if (!names.includes("*")) return existsSync(path) ? [path] : [];
  return namesIn(folder)
    .filter((name) => matchesGlob(name, names))
    .map((name) => join(folder, name));
}

function isHarmless(path: string): boolean {
  const found = readJsonFile(path);
  return (
    found.state === "read" &&
    isFields(found.value) &&
    Object.keys(found.value).every((key) => HARMLESS.includes(key))
  );
}
