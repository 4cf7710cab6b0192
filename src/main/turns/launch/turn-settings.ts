import type { ChatAddress, ChatRecord, ComposerSettings } from "../../../common/contract/records/chat.ts";
import type { TurnModel } from "../../../common/contract/records/chat-message.ts";
import {
  levelObjection,
  normalizeLevel,
  stricterLevel,
} from "../../../common/rules/approvals/agent-approvals.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import type { Analytics } from "../../base/analytics.ts";
import { DEFAULT_MODE, isReadOnly, resolveModeId } from "../../clis/modes/index.ts";
import type { TurnTrigger } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";
import type { TurnSettings } from "./chat-agent.ts";

type SentSettings = Partial<ComposerSettings> | undefined;

export function chatTurnSettings({ chats, models, isOn }: TurnServices, chat: ChatRecord): TurnSettings {
  const choiceId = chat.coderChoiceId;
  const choice = models.findChoice(choiceId);
  // Also while the menu for it is hidden: that may only mean that the settings could not be read.
  const approval = normalizeLevel(chat.approvalLevel);
  return {
    choiceId,
    loginId: chats.threadLoginOf(chat),
    mode: (isOn("agentModePicker") && resolveModeId(chat.mode)) || DEFAULT_MODE,
    approval,
    full: chat.fullPermissions && approval === "full",
    effort: models.effortFor(choiceId, chat.effort),
    // Asking for one paid speed never falls back to another.
    fast: chat.fast && !chat.ultrafast && choice?.fast === true,
    ultrafast: chat.ultrafast && choice?.ultrafast === true,
  };
}

/**
 * Whether the agent is kept from what the project's own settings name: a Planner always, and those that can be wherever
 * they have less than full access. A stranger's project then has nothing to start with.
 */
export function leavesOutProject({ choiceId, full, mode }: TurnSettings): boolean {
  return isReadOnly(mode) || (!full && ["claude", "codex", "opencode"].includes(cliOf(choiceId)));
}

/** Why an agent that can't ask doesn't begin a turn that wants it to. In a read-only turn there is nothing to ask. */
export function objectionToLevel({ choiceId, approval, mode }: TurnSettings): string {
  return isReadOnly(mode) ? "" : levelObjection(cliOf(choiceId), approval);
}

/** The model of a turn as its closing row names it. */
export function turnModel({ models }: TurnServices, settings: TurnSettings): TurnModel {
  const { choiceId, effort, fast, ultrafast } = settings;
  const choice = models.findChoice(choiceId);
  return { choiceId, label: choice?.label ?? choiceId, cli: choice?.cliLabel ?? "", effort, fast, ultrafast };
}

/** The chat as a message with these settings would run it. Nothing is saved. */
export function withMessageSettings(
  services: TurnServices,
  chat: ChatRecord,
  sent: SentSettings,
): ChatRecord {
  const chosen = services.models.autoSettings(chat, chosenIn(services, sent));
  return withMessageLevel({ ...chat, ...services.chats.modelUpdates(chat, chosen) }, sent);
}

/** A message runs at the level that the window showed as it was written, or at the chat's own if that is stricter. */
export function withMessageLevel(chat: ChatRecord, sent: SentSettings): ChatRecord {
  return { ...chat, approvalLevel: stricterLevel(chat.approvalLevel, sent?.approvalLevel) };
}

/**
 * A message carries every setting, also those whose control is not shown. Those are no choice of the user's, and
 * must not erase what the chat keeps for when the control is back.
 */
export function chosenIn({ isOn }: TurnServices, sent: SentSettings): Partial<ComposerSettings> {
  const { mode, approvalLevel: _, reviewerEffort, reviewerFast, reviewerUltrafast, ...always } = sent ?? {};
  return {
    ...always,
    ...(isOn("agentModePicker") && { mode }),
    ...(always.reviewerChoiceId !== "" && { reviewerEffort, reviewerFast, reviewerUltrafast }),
  };
}

/** Saves a chat's settings. A turn that runs keeps those it began with. */
export function switchModels(
  { analytics, chats, engine, models }: TurnServices,
  address: ChatAddress,
  sent: SentSettings,
  trigger: TurnTrigger = "user",
) {
  const before = chats.readChat(address);
  const chat = chats.setModels(address, models.autoSettings(before, sent ?? {}));
  if (before && chat) countChanges(analytics, before, chat, trigger);
  const cli = before && cliOf(before.coderChoiceId);
  // The process of a thread that was left would hold its memory for minutes.
  if (chat && cli && chats.currentKey(before) !== chats.currentKey(chat))
    engine.stopSessions([before.sessionId, address.chatId], { cli, keepHeld: true });
  return chat;
}

/**
 * Work in the background keeps the rights that it was started with, and whoever shares its process can send it to work.
 * So a turn with other rights gets a thread and a process of its own beside it, and the chat comes back when it can.
 */
export function threadAsideFor(
  { chats, engine }: TurnServices,
  chat: ChatRecord,
  { mode, full, approval }: TurnSettings,
): string {
  const cli = cliOf(chat.coderChoiceId);
  const owner = { sessionId: chats.firstSession(chat), chatId: chat.id };
  const access = { mode, fullPermissions: full, approval };
  if (!cli || !engine.isHeldOtherwise(cli, owner, access)) return "";
  if (isReadOnly(mode)) return "planner";
  return full || approval !== "full" ? approval : "limited";
}

/** The thread of the chat whose process has begun a turn by itself. Undefined when none has. */
export function reportingAside({ chats, engine }: TurnServices, chat: ChatRecord): string | undefined {
  const cli = cliOf(chat.coderChoiceId);
  const asides = new Set(["", chat.threadAside ?? ""]);
  return [...asides].find((aside) => cli && engine.hasAdoptable(cli, chats.sessionOn(chat, aside), chat.id));
}

/** The chat on the thread for a turn with these settings. */
export function switchThread(
  services: TurnServices,
  address: ChatAddress,
  chat: ChatRecord,
  aside: string,
): ChatRecord {
  const { chats, engine } = services;
  const cli = cliOf(chat.coderChoiceId);
  const moved = chats.setAside(address, aside);
  if (!moved || !cli || chats.currentKey(moved) === chats.currentKey(chat)) return chat;
  engine.stopSessions([chat.sessionId, address.chatId], { cli, keepHeld: true });
  return { ...moved, approvalLevel: chat.approvalLevel };
}

function countChanges(
  { track }: Analytics,
  before: ChatRecord,
  after: ChatRecord,
  trigger: TurnTrigger,
): void {
  const roles = {
    coder: ["coderChoiceId", "coderAuto"],
    reviewer: ["reviewerChoiceId", "reviewerAuto"],
  } as const;
  for (const [role, [choice, isAuto]] of Object.entries(roles)) {
    if (before[choice] === after[choice] && before[isAuto] === after[isAuto]) continue;
    const auto = after[isAuto];
    // With Auto on, the saved model is only the latest pick.
    const model_id = auto ? undefined : after[choice].split(":").slice(1).join(":");
    track("agent_model_changed", { role, auto, cli: cliOf(after[choice]), model_id, trigger });
  }
  const [previous_mode, mode] = [before, after].map((chat) => resolveModeId(chat.mode) || DEFAULT_MODE);
  if (mode !== previous_mode) track("agent_mode_changed", { mode, previous_mode, trigger });
}
