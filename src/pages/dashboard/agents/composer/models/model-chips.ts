/** The two chips that say who answers the next message, and who reviews the answer. */

import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { effortLabel, shortEffort } from "../../../../../common/rules/clis/effort-levels.ts";
import { agentMarkElement } from "../../../../design/agent-marks.ts";
import { describe, h, setText } from "../../../../design/elements.ts";
import { iconElement, inlineIconElement } from "../../../../design/icons.ts";
import { afterStart } from "../../../../shared/after-start.ts";
import { chatRecordOf } from "../../model/chats/selection.ts";
import { chip, fillOnce } from "../../model/controls.ts";
import type { Pane } from "../../model/panes.ts";
import { type RoleState, roleState } from "../../model/settings/composer-settings.ts";
import { loginFor, loginsFor } from "../../model/settings/logins.ts";
import { awaitsFirstModels, catalog, shortModelLabel } from "../../model/settings/model-choices.ts";
import type { PanePart } from "../../model/view-part.ts";
import { modelMenu } from "./model-menu-state.ts";
import { openModelMenu, readModelMenu } from "./open-model-menu.ts";

const SPEED_WORDS = { standard: "", fast: "fast mode", ultrafast: "Ultrafast mode" };

export const modelChips: PanePart = {
  slot: "composer-start",
  build: buildChips,
  // Before anybody presses a chip, so that the first press opens the menu at once.
  start: () => void afterStart().then(readModelMenu),
  bind(pane) {
    const agentChip = pane.part("agentModelBtn");
    const reviewerChip = pane.part("agentReviewerBtn");
    agentChip.addEventListener("click", () => openModelMenu(agentChip, "agent"));
    reviewerChip.addEventListener("click", () => openModelMenu(reviewerChip, "reviewer"));
  },
  follows: ["composer"],
  draw(pane) {
    renderModelChips(pane);
    if (pane.isFocused) modelMenu.open?.refresh();
  },
};

function buildChips(): HTMLElement[] {
  const bolt = (id: string) =>
    h("span", { id, class: "agent-chip__bolt", hidden: true }, inlineIconElement("bolt", 12));
  return [
    chip(
      "agentModelBtn",
      { "aria-haspopup": "dialog", "data-role": "agent" },
      h("span", { id: "agentModelMark", class: "agent-chip__icon" }),
      h("span", { id: "agentModelLabel", class: "agent-chip__label" }),
      " ",
      h("span", { id: "agentModelLevel", class: "agent-chip__level" }),
      bolt("agentModelFast"),
      iconElement("chevron-down", 12, "agent-chip__caret"),
    ),
    chip(
      "agentReviewerBtn",
      { "aria-haspopup": "dialog", "data-role": "reviewer" },
      iconElement("search", 14),
      h("span", { id: "agentReviewerLabel", class: "agent-chip__label" }),
      bolt("agentReviewerFast"),
    ),
  ];
}

function renderModelChips(pane: Pane): void {
  const chat = chatRecordOf(pane.chatId);
  const agent = roleState(chat, "agent");
  pane.part("agentComposer").classList.toggle("is-top-effort", agent.isTop);
  renderAgentChip(pane, agent);
  renderReviewerChip(pane, roleState(chat, "reviewer"));
}

function renderAgentChip(pane: Pane, agent: RoleState): void {
  const { choice, choiceId, effort, speed } = agent;
  const isLoading = catalog.loading || awaitsFirstModels();
  const label = shortModelLabel(choice, choiceId) || (isLoading ? "Loading models" : "Choose a model");
  const cli = cliOf(choiceId);
  fillOnce(pane.part("agentModelMark"), cli, () => [agentMarkElement(cli)]);
  setText(pane.part("agentModelLabel"), label);
  setText(pane.part("agentModelLevel"), shortEffort(effort));
  pane.part("agentModelFast").hidden = speed === "standard";

  const login = loginsFor(choiceId).length > 1 && loginFor(chatRecordOf(pane.chatId), choiceId);
  const tip = `Agent: ${fullName(agent)}${login ? `\nAccount: ${login.label}` : ""}`;
  describe(pane.part("agentModelBtn"), tip, `Agent: ${listed(label, spokenEffort(effort))}`);
}

/** The accessible name begins with the visible word, so that voice control finds the chip. */
function spokenEffort(effort: string): string {
  const [short, long] = [shortEffort(effort), effortLabel(effort)];
  return short === long ? long : `${short} (${long})`;
}

function renderReviewerChip(pane: Pane, reviewer: RoleState): void {
  const button = pane.part("agentReviewerBtn");
  button.hidden = !reviewer.on;
  if (button.hidden) return;
  const text =
    `${shortModelLabel(reviewer.choice, reviewer.choiceId)} ${shortEffort(reviewer.effort)}`.trim();
  setText(pane.part("agentReviewerLabel"), text);
  pane.part("agentReviewerFast").hidden = reviewer.speed === "standard";
  describe(button, `Reviewer: ${fullName(reviewer)}`, `Reviewer: ${text}`);
}

function fullName({ choice, choiceId, effort, speed }: RoleState): string {
  const name = choice ? `${choice.cliLabel}  ${choice.label}` : choiceId || "none";
  return listed(name, effort && `${effortLabel(effort)} effort`, SPEED_WORDS[speed]);
}

function listed(...parts: string[]): string {
  return parts.filter(Boolean).join(", ");
}
