/** The two buttons that set how the agent works, its mode and its approval level, with their menus. */
import type { ApprovalLevel } from "../../../../common/contract/records/clis.ts";
import { levelsFor, nameOf } from "../../../../common/rules/approvals/agent-approvals.ts";
import { describe, h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { parseMarkup } from "../../../design/markup-text.ts";
import { type MenuAction, menu } from "../../../design/menu.ts";
import { placeAtAnchor } from "../../../design/menu-placement.ts";
import { setSwitch, switches } from "../../../shared/switches.ts";
import { activeChatRecord, chatRecordOf } from "../model/chats/selection.ts";
import { chip, fillOnce } from "../model/controls.ts";
import type { Pane } from "../model/panes.ts";
import { composerCli, objectionToAgent, setApprovalLevel } from "../model/settings/approval-level.ts";
import { currentApprovalLevel } from "../model/settings/composer-settings.ts";
import { currentMode, getAvailableModes, resolveMode } from "../model/settings/output-mode.ts";
import { setMode } from "../model/settings/settings-changes.ts";
import type { PanePart } from "../model/view-part.ts";

const LEVEL_ICONS: Record<ApprovalLevel, IconName> = {
  ask: "hand",
  auto: "shield-terminal",
  full: "shield-alert",
};

export const modeButton: PanePart = {
  slot: "composer-start",
  build: () => [chip("agentModeBtn", { "aria-haspopup": "menu" })],
  bind: (pane) => pane.part("agentModeBtn").addEventListener("click", openModeMenu),
  follows: ["composer"],
  draw: renderMode,
};

export const approvalButton: PanePart = {
  slot: "composer-start",
  build: () => [chip("agentApprovalBtn", { "aria-haspopup": "menu" })],
  bind: (pane) => pane.part("agentApprovalBtn").addEventListener("click", openApprovalMenu),
  follows: ["composer"],
  draw: renderApproval,
};

function renderMode(pane: Pane): void {
  const button = pane.part("agentModeBtn");
  button.hidden = !switches.agentModePicker;
  const { id, label, description, icon } = resolveMode(currentMode(chatRecordOf(pane.chatId)));
  fillOnce(button, id, () => chipContent(parseMarkup(icon), label));
  button.dataset.mode = id;
  describe(button, `Mode: ${label} (${description})`, `Mode: ${label}`);
}

function renderApproval(pane: Pane): void {
  const button = pane.part("agentApprovalBtn");
  const chat = chatRecordOf(pane.chatId);
  const level = currentApprovalLevel(chat);
  // A stricter level counts whatever the switch says, so it is always shown and can be changed.
  button.hidden = !switches.agentApprovalPicker && level === "full";
  if (button.hidden) return;
  const cli = composerCli(chat);
  const { label, why } = levelsFor(cli).find(({ id }) => id === level)!;
  fillOnce(button, level, () => chipContent(iconElement(LEVEL_ICONS[level], 14), label));
  button.dataset.level = level;
  describe(button, `Approvals: ${label}. ${objectionToAgent(chat, cli) || why}`, `Approvals: ${label}`);
}

function openModeMenu(event: MouseEvent): void {
  const current = currentMode(activeChatRecord());
  const choices = getAvailableModes().map(({ id, label, description, icon }) => ({
    label,
    sub: description,
    picture: parseMarkup(icon),
    checked: id === current,
    act: () => setMode(id),
  }));
  openChoices(event, choices);
}

export function openApprovalMenu(event: MouseEvent): void {
  const cli = composerCli(activeChatRecord());
  const current = currentApprovalLevel(activeChatRecord());
  const choices = levelsFor(cli).map(({ id, label, why, disabled }) => ({
    label,
    sub: why,
    picture: iconElement(LEVEL_ICONS[id], 14),
    checked: id === current,
    disabled,
    danger: id === "full",
    act() {
      // The menu was opened by "Change" in the line over the box. Its button now appears, as the way back.
      if (!switches.agentApprovalPicker && current === "full")
        setSwitch("agentApprovalPicker", true).catch(() => {});
      return setApprovalLevel(id);
    },
  }));
  openChoices(event, choices, `How should ${cli ? nameOf(cli) : "the agent"}'s actions be approved?`);
}

function openChoices(event: MouseEvent, choices: (MenuAction & { picture: Node })[], heading = ""): void {
  const anchor = event.currentTarget as HTMLElement;
  const items = heading ? [{ header: "sentence", label: heading } as const, ...choices] : choices;
  const keyboard = event.detail === 0;
  const popup = menu.toggle(anchor, () =>
    menu.open({ anchor, items, keyboard, placement: "top-start", className: "agent-choice-menu" }),
  );
  if (!popup) return;
  // The shared menu has one slot for a tick or an icon, and these rows have both.
  for (const [index, row] of popup.querySelectorAll(".t-menu__item").entries())
    row.prepend(h("span", { class: "agent-chip__icon" }, choices[index]?.picture));
  placeAtAnchor(popup, anchor, "top-start");
}

function chipContent(icon: Node, label: string): Node[] {
  return [h("span", { class: "agent-chip__icon" }, icon), h("span", { class: "agent-chip__label" }, label)];
}
