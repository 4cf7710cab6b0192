/** What the user has allowed to every Claude of theirs, in the settings of its login. */
import { join } from "node:path";
import { fieldsOf, listOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { onlyLooks } from "../../../common/rules/rights/looking-commands.ts";
import { shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { isFreeLook } from "../turn/free-look.ts";

/** "Bash", "Bash(make)", "Bash(npm run:*)" or "Bash(npm run *)". */
const SHELL_RULE = /^Bash(?:\((.*?)(?::?\*.*)?\))?$/s;

/**
 * Whether the user's rules may allow each command of the line that does more than look. Then the line is left
 * to Claude, which also applies the rules that forbid.
 */
export function mayBeAllowed(line: string, folder: string, setup: TurnSetup): boolean {
  const { settings } = setup;
  const starts = rulesIn(usersSettings(setup), "allow").flatMap((rule) => {
    const found = SHELL_RULE.exec(rule);
    return found ? (found[1] ?? "") : [];
  });
  const commands = shellCommands(line) ?? [];
  return (
    commands.length > 0 &&
    commands.every(
      ({ words }) =>
        starts.some((start) => words.join(" ").startsWith(start)) ||
        (onlyLooks(words) && isFreeLook([settings.cwd], words, folder)),
    )
  );
}

export function usersSettings({ services, env }: TurnSetup): string {
  return join(env().CLAUDE_CONFIG_DIR?.trim() || join(services.shell.home, ".claude"), "settings.json");
}

export function rulesIn(file: string, kind: "allow" | "deny"): string[] {
  const { permissions } = fieldsOf(parseJson(readSmallFile(file) ?? ""));
  return listOf(fieldsOf(permissions)[kind]).map(textOf);
}
