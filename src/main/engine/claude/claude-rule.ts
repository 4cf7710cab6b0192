import {
  claudeRules,
  fromClaude,
  isUsualEdit,
  shellRules,
} from "../../../common/rules/approvals/approval-claude.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { LOOKING_PROGRAMS } from "../../../common/rules/rights/looking-commands.ts";
import { shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import type { MaskSecrets } from "../agent-options.ts";
import type { StandingRule } from "../turn/allowed-for-chat.ts";
import { PROJECT_EDITS, standingRule } from "../turn/standing-rule.ts";

/** So Claude writes the message of a commit. Nothing in such a text means anything to a shell. */
const MESSAGE = /^([^'"\\`$<#]*)"\$\(cat <<'(\w+)'\n(?:(?!\2).*\n)*\2\n\)"/;

/**
 * What a yes for the whole chat covers of Claude's request. Undefined for what Claude keeps to by itself: not for
 * commands, since with a rule for "sh" it would run any script that a pipe or a file hands to that.
 */
export function ruleForClaude(
  request: Fields,
  { maskSecrets, cwd, home }: { maskSecrets: MaskSecrets; cwd: string; home: string },
): StandingRule | null | undefined {
  if (isUsualEdit(request)) return PROJECT_EDITS;
  const rules = shellRules(request);
  if (rules.length === 0) return undefined;
  const command = textOf(fieldsOf(request.input).command);
  if (rules.includes(command)) return standingRule(fromClaude(request), cwd, home);
  // With a mode or a folder it proposes more than its rules say.
  const isMore = recordsOf(request.permission_suggestions).some(({ type }) => type !== "addRules");
  if (isMore || request.blocked_path || !areWhole(rules, command)) return null;
  const words = fromClaude(fieldsOf(maskSecrets(request))).sessionRule ?? "";
  // It may also go to a folder that Claude has to ask about.
  return { covers: [...rules.map((rule) => `run ${rule}`), ...claudeRules(request)], words };
}

/** Whether the command is told nothing that the rules don't name, and runs nothing that Claude has proposed no rule for. */
function areWhole(rules: readonly string[], command: string): boolean {
  const isCovered = (line: string) =>
    rules.some(
      (rule) => rule === line || (/^[^*]* \*$/.test(rule) && `${line} `.startsWith(rule.slice(0, -1))),
    );
  let joint = "";
  return (shellCommands(command.replace(MESSAGE, "$1text")) ?? [{ words: ["?"], sign: "" }]).every(
    ({ words, sign }) => {
      const [program = "cd"] = words;
      const isFed = joint === "|";
      joint = sign;
      if (LOOKING_PROGRAMS.has(program)) return true;
      return !isFed && (/^(cd|git)$/.test(program) || isCovered(words.join(" ")));
    },
  );
}
