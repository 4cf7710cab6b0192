import { existsSync } from "node:fs";
import { join, parse, relative, resolve } from "node:path";
import { fieldsOf, parseJson } from "../../../common/rules/loose-json.ts";
import { actionOn } from "../../../common/rules/rights/command-rules.ts";
import { placesIn } from "../../../common/rules/rights/looking-commands.ts";
import { shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { Environment } from "../../base/system.ts";

/**
 * Whether a line that only looks names a file that OpenCode was started not to read unasked. Its own question, or its no,
 * would mean little if a command could show the file. `folder` is where the line begins.
 */
export function namesKeptFile(line: string, folder: string, env: Environment): boolean {
  const { permission } = fieldsOf(parseJson(env.OPENCODE_CONFIG_CONTENT ?? ""));
  const rules = fieldsOf(fieldsOf(permission)["read *"]);
  const commands = shellCommands(line) ?? [];
  const [program, goal = ""] = commands[0]?.words ?? [];
  const from = resolve(realPathIfMade(folder), program === "cd" ? goal : "");
  // OpenCode's rules name files from the checkout's top.
  const top = upwardsFrom(from).find((each) => existsSync(join(each, ".git"))) ?? parse(from).root;
  return commands
    .flatMap(({ words }) => placesIn(words))
    .map((place) => resolve(from, place.replace(/^.*:/, "")))
    .some((path) => actionOn(relative(top, path), rules) !== "allow" && existsSync(path));
}
