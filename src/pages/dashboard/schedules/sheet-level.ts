/** The field for the approval level, in the schedule's form. */
import type { ApprovalLevel } from "../../../common/contract/records/clis.ts";
import type { Schedule } from "../../../common/contract/schedules.ts";
import { LABELS, levelObjection, levelsFor } from "../../../common/rules/approvals/agent-approvals.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { h, setText } from "../../design/elements.ts";
import type { MenuItem } from "../../design/menu.ts";
import { currentApprovalLevel } from "../agents/index.ts";
import { field, popup } from "./sheet-parts.ts";

export function createLevelField(
  edited: Schedule | undefined,
  { first, choiceId, refresh }: { first: ApprovalLevel | undefined; choiceId(): string; refresh(): void },
) {
  let approvalLevel = first ?? currentApprovalLevel(null);
  const approvals = popup("Approvals", "scheduler_approvals_menu", items);
  const hint = h("p", { class: "schedule-hint" });
  // A schedule that continues a chat goes by that chat's level.
  const isChat = edited !== undefined && edited.target !== "new-chat";

  function items(): MenuItem[] {
    return levelsFor(cliOf(choiceId())).map(({ id, label, why, disabled }) => ({
      label,
      sub: why,
      disabled,
      checked: id === approvalLevel,
      act() {
        approvalLevel = id;
        refresh();
      },
    }));
  }

  /** Why the chosen agent can't work at the chosen level, or "". */
  function objection(): string {
    const isReading = edited?.template.mode === "planner";
    return isChat || isReading ? "" : levelObjection(cliOf(choiceId()), approvalLevel);
  }

  return {
    element: isChat ? null : field("Approvals", approvals.element, hint),
    level: () => approvalLevel,
    objection,
    draw(): void {
      approvals.showValue(LABELS[approvalLevel]);
      setText(hint, objection());
    },
  };
}
