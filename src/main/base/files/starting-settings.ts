import { existsSync } from "node:fs";
import { basename, dirname, join, matchesGlob, relative } from "node:path";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { isFields } from "../../../common/rules/loose-json.ts";
import { namesIn } from "./folder-entries.ts";
import { upwardsInCheckout } from "./folders-above.ts";
import { readJsonFile } from "./whole-file.ts";

/** For agents of which nobody has tried which of these files they obey. */
const UNTRIED = [".env", "extensions", "hooks", "plugins", "*.{json,toml}"];

/**
 * The files of a project by which an agent starts programs, or sends its requests elsewhere, as soon as it
 * starts there. The rest of an agent's folder is words, and scripts that run only when the agent calls them,
 * like any script of the project.
 */
const STARTING: Readonly<Record<AgentCli, readonly string[]>> = {
  claude: [".claude/settings.json", ".claude/settings.local.json"],
  codex: [".codex/*.{json,toml}"],
  opencode: [
    ...["opencode.json", "opencode.jsonc", ".opencode/opencode.json", ".opencode/opencode.jsonc"],
    ...[".opencode/plugin/*", ".opencode/plugins/*", ".opencode/tool/*", ".opencode/tools/*"],
    // By this file OpenCode installs a package there, and sends along any variable that the file names.
    ".opencode/.npmrc",
  ],
  cursor: [".cursor/cli.json", ".cursor/hooks.json", ".cursor/mcp.json"],
  agy: UNTRIED.map((name) => `.gemini/${name}`),
  grok: UNTRIED.map((name) => `.grok/${name}`),
  kimi: UNTRIED.map((name) => `.kimi/${name}`),
  muse: UNTRIED.map((name) => `.muse/${name}`),
};

/** The keys that start nothing: they only choose, allow or forbid. */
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

/** The paths of such files, as seen from the folder. The user's own in the home folder aren't among them. */
export function startingSettingsIn(folder: string, cli: AgentCli, { home }: { home: string }): string[] {
  // Claude looks only where it starts, the others as far up as the checkout's top.
  const folders = cli === "claude" ? [folder] : upwardsInCheckout(folder);
  return folders
    .filter((each) => each !== home)
    .flatMap((each) => STARTING[cli].flatMap((name) => lyingAt(join(each, name))))
    .filter((path) => !isHarmless(path))
    .map((path) => relative(folder, path));
}

/** The files that a path names. Its last part may be a pattern. */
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
