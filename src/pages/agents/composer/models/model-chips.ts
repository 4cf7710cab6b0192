/** The two chips that say who answers the next message, and who reviews the answer. */

import { agentMarkElement } from "../../../../design/agent-marks.ts";
import { setText } from "../../../../design/elements.ts";
import { cliOf } from "../../../../rules/agents/agent-clis.ts";
import { effortLabel, shortEffort } from "../../../../rules/agents/effort-levels.ts";
import { activeChatRecord } from "../../model/chats/selection.ts";
import { type RoleState, roleState } from "../../model/settings/composer-settings.ts";
import { loginFor, loginsFor } from "../../model/settings/logins.ts";
import { catalog, shortModelLabel } from "../../model/settings/model-choices.ts";
import { offers } from "../../model/settings/offered-controls.ts";
import { describe, fillOnce, part } from "../composer-elements.ts";

/**
 * Standard speed has no words, and listed drops empty parts, so a tip names a speed only when it
 * is fast or ultrafast.
 */
const SPEED_WORDS = { standard: "", fast: "fast mode", ultrafast: "Ultrafast mode" };

export function renderModelChips(): void {
  const agent = roleState("agent");
  part("agentComposer").classList.toggle("is-top-effort", agent.isTop);
  renderAgentChip(agent);
  renderReviewerChip(roleState("reviewer"));
}

/**
 * A choice without a label gives an empty string, so the chip falls back to "Loading models" while
 * the catalog loads and to "Choose a model" after that.
 */
function renderAgentChip(agent: RoleState): void {
  const { choice, choiceId, effort, speed } = agent;
  const label = shortModelLabel(choice, choiceId) || (catalog.loading ? "Loading models" : "Choose a model");
  const cli = cliOf(choiceId);
  fillOnce(part("agentModelMark"), cli, () => [agentMarkElement(cli)]);
  setText(part("agentModelLabel"), label);
  setText(part("agentModelLevel"), shortEffort(effort));
  part("agentModelFast").hidden = speed === "standard";

  // The account is worth a line only where the model has more than one login. Otherwise this is
  // false and the tip ends after the model.
  const login = loginsFor(choiceId).length > 1 && loginFor(activeChatRecord(), choiceId);
  const tip = `Agent: ${fullName(agent)}${login ? `\nAccount: ${login.label}` : ""}`;
  describe(part("agentModelBtn"), tip, `Agent: ${listed(label, effortLabel(effort))}`);
}

function renderReviewerChip(reviewer: RoleState): void {
  const chip = part("agentReviewerBtn");
  // A hidden chip keeps its old text, because the return below skips the rest. The next draw that
  // shows it writes label, speed mark and tip again.
  chip.hidden = !reviewer.on || !offers.review;
  if (chip.hidden) return;
  const text =
    `${shortModelLabel(reviewer.choice, reviewer.choiceId)} ${shortEffort(reviewer.effort)}`.trim();
  setText(part("agentReviewerLabel"), text);
  part("agentReviewerFast").hidden = reviewer.speed === "standard";
  describe(chip, `Reviewer: ${fullName(reviewer)}`, `Reviewer: ${text}`);
}

/**
 * A choice id that has no choice stands in for the name, and an empty id gives "none". An empty
 * effort stays empty, so no stray "effort" is left behind.
 */
function fullName({ choice, choiceId, effort, speed }: RoleState): string {
  const name = choice ? `${choice.cliLabel}  ${choice.label}` : choiceId || "none";
  return listed(name, effort && `${effortLabel(effort)} effort`, SPEED_WORDS[speed]);
}

/**
 * Empty parts leave no comma: "A", "" and "fast mode" give "A, fast mode".
 */
function listed(...parts: string[]): string {
  return parts.filter(Boolean).join(", ");
}
