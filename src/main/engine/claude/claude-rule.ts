import { BROWSER, fromClaude, isUsualEdit } from "../../../common/rules/approvals/approval-claude.ts";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { StandingRule } from "../turn/allowed-for-chat.ts";
import { browserRule } from "../turn/browser-rule.ts";
import { editRule, standingRule } from "../turn/standing-rule.ts";
import type { WorkPlace } from "../turn/work-place.ts";

/**
 * What a yes for the whole chat covers of Claude's request. Undefined for what Claude keeps to by itself: not for
 * commands, since its rule for "git push" would let any program run that a later push names.
 */
export function ruleForClaude(request: Fields, place: WorkPlace): StandingRule | null | undefined {
  const { tool_name, isAskedEachTime } = request;
  const input = fieldsOf(request.input);
  if (isAskedEachTime) return null;
  if (isUsualEdit(request)) return editRule([textOf(input.file_path ?? input.notebook_path)], place);
  if (tool_name === BROWSER) return browserRule(input);
  // Claude's own shell is a POSIX one everywhere.
  if (tool_name === "Bash")
    return standingRule(
      { ...fromClaude(request), canSession: true },
      { ...place, hasPosixShell: true, guardsLooks: true },
    );
  return tool_name === "PowerShell" ? null : undefined;
}
