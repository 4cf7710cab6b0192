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
 * Whether their rules may cover each command of the line, beside what only looks. Claude itself then judges it by them, which
 * also heeds what they forbid.
 */
export function mayBeAllowed(line: string, folder: string, { settings, services, env }: TurnSetup): boolean {
  const claudes = env().CLAUDE_CONFIG_DIR?.trim() || join(services.shell.home, ".claude");
  const { permissions } = fieldsOf(parseJson(readSmallFile(join(claudes, "settings.json")) ?? ""));
  const starts = listOf(fieldsOf(permissions).allow).flatMap((rule) => {
    const found = SHELL_RULE.exec(textOf(rule));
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
