import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ChatAddress, ChatRecord, ComposerSettings } from "../../../common/contract/records/chat.ts";
import type { TurnModel } from "../../../common/contract/records/chat-message.ts";
import {
  levelObjection,
  nameOf,
  normalizeLevel,
  stricterLevel,
} from "../../../common/rules/approvals/agent-approvals.ts";
import { type AgentCli, cliOf } from "../../../common/rules/clis/agent-clis.ts";
import type { Analytics } from "../../base/analytics.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { gitFolderOf } from "../../base/files/git-folder.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { DEFAULT_MODE, isReadOnly, resolveModeId } from "../../clis/modes/index.ts";
import type { Access } from "../../engine/index.ts";
import { isInside } from "../../projects/index.ts";
import type { TurnTrigger } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";
import type { TurnSettings } from "./chat-agent.ts";
import type { SettingsPlace } from "./folder-settings.ts";
import { chatFolder } from "./run-env.ts";

type SentSettings = Partial<ComposerSettings> | undefined;

export function chatTurnSettings(services: TurnServices, repoPath: string, chat: ChatRecord): TurnSettings {
  const { chats, models, isOn, folderSettings } = services;
  const choiceId = chat.coderChoiceId;
  const choice = models.findChoice(choiceId);
  // Also while the level's menu is hidden: that may only mean that the settings could not be read.
  const approval = normalizeLevel(chat.approvalLevel);
  const mode = (isOn("agentModePicker") && resolveModeId(chat.mode)) || DEFAULT_MODE;
  const full = chat.fullPermissions && approval === "full";
  return {
    choiceId,
    loginId: chats.threadLoginOf(chat),
    mode,
    approval,
    full,
    withoutProject:
      !obeysFolder({ choiceId, full, mode }) ||
      folderSettings.leftOut(settingsPlace(services, repoPath, chat), cliOf(choiceId) || "claude").length > 0,
    effort: models.effortFor(choiceId, chat.effort),
    // Asking for one paid speed never falls back to another.
    fast: chat.fast && !chat.ultrafast && choice?.fast === true,
    ultrafast: chat.ultrafast && choice?.ultrafast === true,
  };
}

/**
 * Whether the agent would obey the settings of a folder that the user trusts. In Planner it never does. Below
 * full access, it does so only if it can't leave them out.
 */
export function obeysFolder({
  choiceId,
  full,
  mode,
}: Pick<TurnSettings, "choiceId" | "full" | "mode">): boolean {
  return !isReadOnly(mode) && (full || !canLeaveOutSettings(cliOf(choiceId)));
}

/** The other agents obey a folder's settings whatever they are told. */
function canLeaveOutSettings(cli: AgentCli | ""): boolean {
  return cli === "claude" || cli === "codex" || cli === "opencode";
}

/**
 * Why an agent doesn't begin a turn: it can't ask where that is wanted, or obeys settings to which the user hasn't said yes.
 * A read-only turn has nothing to ask.
 */
export function objectionToAgent({ choiceId, approval, mode, withoutProject }: TurnSettings): string {
  const cli = cliOf(choiceId);
  if (!cli || isReadOnly(mode)) return "";
  if (withoutProject && !canLeaveOutSettings(cli))
    return `${nameOf(cli)} can't leave out this folder's own settings. Choose another agent, or let agents use them: see Properties in the project's menu.`;
  return levelObjection(cli, approval);
}

/**
 * Whose settings the chat's agent may use: its project's, also in a worktree. A clone that lies in the project came from
 * somebody else, so the user is asked about it by itself, as in a terminal.
 */
export function settingsPlace(
  services: TurnServices,
  repoPath: string,
  chat: Pick<ChatRecord, "cwd">,
): SettingsPlace {
  const project = realPathIfMade(repoPath);
  const cwd = chatFolder(services, repoPath, chat);
  const checkout = upwardsInCheckout(cwd).at(-1)!;
  if (!existsSync(join(checkout, ".git"))) return { folder: repoPath, cwd };
  // A worktree's Git folder lies in the clone from which it was made.
  const clone = gitFolderOf(checkout).replace(/[\\/]\.git([\\/].*)?$/s, "");
  return { folder: clone !== project && isInside(clone, project) ? clone : repoPath, cwd };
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
  const chosen = services.models.autoSettings(chat, chosenIn(sent));
  return withinAccess({ ...chat, ...services.chats.modelUpdates(chat, chosen) }, sent);
}

/**
 * The chat with the stricter of both levels, and in Planner if either is. A message may do what the window showed as it was
 * written, and never more than its chat may by now.
 */
export function withinAccess(chat: ChatRecord, other: SentSettings): ChatRecord {
  return {
    ...chat,
    approvalLevel: stricterLevel(chat.approvalLevel, other?.approvalLevel),
    mode: isReadOnly(chat.mode) ? chat.mode : resolveModeId(other?.mode) || chat.mode,
  };
}

/**
 * The part of a message's settings that its chat keeps. What the chat may do is left out, since it is chosen
 * in the chat alone. A message also carries settings whose control isn't shown. Those are no choice of the
 * user's, and must not erase what the chat keeps for when the control is back.
 */
export function chosenIn(sent: SentSettings): Partial<ComposerSettings> {
  const { mode, approvalLevel, reviewerEffort, reviewerFast, reviewerUltrafast, ...always } = sent ?? {};
  return {
    ...always,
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

export function accessIn({ mode, full, approval, withoutProject }: TurnSettings): Access {
  return { mode, fullPermissions: full, approval: approval === "full" ? "" : approval, withoutProject };
}

/**
 * The thread aside on which a turn with these settings has to run, or empty. Work in the background keeps the
 * rights that it was started with, and every agent in its process can send it to work. So a turn with other
 * rights gets a thread and a process of its own beside it, and the chat comes back when it can.
 */
export function threadAsideFor(
  { chats, engine }: TurnServices,
  chat: ChatRecord,
  settings: TurnSettings,
): string {
  const { mode, full, approval } = settings;
  const cli = cliOf(chat.coderChoiceId);
  const owner = { sessionId: chats.firstSession(chat), chatId: chat.id };
  if (!cli || !engine.isHeldOtherwise(cli, owner, accessIn(settings))) return "";
  if (isReadOnly(mode)) return "planner";
  return full || approval !== "full" ? approval : "limited";
}

/**
 * The thread of the chat whose process has begun a turn by itself, and the access of that process. Undefined
 * when none has.
 */
export function reportIn({ chats, engine }: TurnServices, chat: ChatRecord) {
  const cli = cliOf(chat.coderChoiceId);
  for (const aside of new Set(["", chat.threadAside ?? ""])) {
    const access = cli && engine.accessToAdopt(cli, chats.sessionOn(chat, aside), chat.id);
    if (!access) continue;
    const { mode = chat.mode, approval } = access;
    return { aside, access: { mode, approvalLevel: normalizeLevel(approval) } };
  }
  return undefined;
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
  return { ...moved, approvalLevel: chat.approvalLevel, mode: chat.mode };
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
