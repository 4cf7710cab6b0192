import { globSync } from "node:fs";
import { join, relative } from "node:path";
import { isFields } from "../../../common/rules/loose-json.ts";
import { upwardsInCheckout } from "./folders-above.ts";
import { readJsonFile } from "./whole-file.ts";

/**
 * By these an agent starts programs, or sends its requests elsewhere, as soon as it starts in a folder. What else lies in
 * the agents' folders is words, and scripts that run only when an agent calls them, as it may call any of the project's.
 */
const STARTING = [
  ".claude/settings{,.local}.json",
  ".codex/*.{json,toml}",
  ...["opencode.json{,c}", ".opencode/opencode.json{,c}", ".opencode/{plugin,tool}{,s}/*"],
  ".cursor/{hooks,mcp}.json",
  // Nobody has tried what these obey.
  "{.gemini,.grok,.kimi,.muse}/{.env,extensions,hooks,plugins,*.json,*.toml}",
];

/** They only choose, allow or forbid. */
const HARMLESS = [
  "$schema",
  "attribution",
  "includeCoAuthoredBy",
  "model",
  "outputStyle",
  "permission",
  "permissions",
];

/**
 * As far up as the checkout's top, as agents look for them, and as paths from the folder. The home folder has the user's
 * own.
 */
export function startingSettingsIn(folder: string, home: string): string[] {
  return upwardsInCheckout(folder)
    .filter((each) => each !== home)
    .flatMap((cwd) => globSync(STARTING, { cwd }).map((name) => join(cwd, name)))
    .filter((path) => !isHarmless(path))
    .map((path) => relative(folder, path))
    .sort();
}

function isHarmless(path: string): boolean {
  const found = readJsonFile(path);
  return (
    found.state === "read" &&
    isFields(found.value) &&
    Object.keys(found.value).every((key) => HARMLESS.includes(key))
  );
}
