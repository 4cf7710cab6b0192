import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf, listOf } from "../../../common/rules/loose-json.ts";
import { readJsonFile } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import type { Variables } from "./session-markers.ts";

/** Claude runs this before each command: the user's own programs may need the key. */
const FOR_COMMANDS = 'test -n "$ANTHROPIC_API_KEY" || export ANTHROPIC_API_KEY="$TAMSEL_USERS_KEY"\n';

/**
 * Hides a key from Claude that the user doesn't want it to use. In a terminal, Claude asks once whether to use the key among
 * the variables, and advises against it. A program isn't asked: the key would be billed for every message, and the user's plan
 * left unused. `folder` holds what is written for the commands.
 */
export function withoutRefusedKey(given: Variables, home: string, folder: string): Variables {
  const { ANTHROPIC_API_KEY: key, CLAUDE_CONFIG_DIR, CLAUDE_ENV_FILE } = given;
  if (!key) return {};
  const config = readJsonFile(join(CLAUDE_CONFIG_DIR?.trim() || home, ".claude.json"));
  const { rejected } = fieldsOf(fieldsOf(config.state === "read" && config.value).customApiKeyResponses);
  // Claude notes only the end of a key.
  if (!listOf(rejected).includes(key.slice(-20))) return {};
  const file = join(folder, "claude-commands.sh");
  // Never written twice, because Claude may just be reading it.
  attempt(() => writeFileSync(file, FOR_COMMANDS, { flag: "wx" }));
  return { ANTHROPIC_API_KEY: "", TAMSEL_USERS_KEY: key, CLAUDE_ENV_FILE: CLAUDE_ENV_FILE || file };
}
