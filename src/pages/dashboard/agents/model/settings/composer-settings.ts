/** What the next message runs with: the settings of a pane's chat, or of the chat that the message will make. */

import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import type { ApprovalLevel, EffortLevel, ListedModel } from "../../../../../common/contract/records/clis.ts";
import { LAST_APPROVAL_KEY, normalizeLevel } from "../../../../../common/rules/approvals/agent-approvals.ts";
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { isAutoId, middleLevel } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { nearestEffort } from "../../../../../common/rules/clis/effort-levels.ts";
import { readStored } from "../../../../shared/page-store.ts";
import { activeChatRecord, type ShownChat } from "../chats/selection.ts";
import { readLastModels } from "./last-models.ts";
import { choiceFor, effortInfo, listedChoices, pickerIdOf, type Role } from "./model-choices.ts";
import { readReviewerModel } from "./model-memory.ts";
import { newChatChoices, newChatCoderId, usualCoderId } from "./new-chat-defaults.ts";
import { currentMode } from "./output-mode.ts";

export type Speed = "standard" | "fast" | "ultrafast";

/**
 * What a role would run with now. While review is off, the reviewer's state is what turning it on would give.
 */
export interface RoleState {
  role: Role;
  on: boolean;
  choiceId: string;
  choice: ListedModel | undefined;
  levels: EffortLevel[];
  /** Empty for a model without levels. */
  effort: EffortLevel | "";
  /** Whether `effort` is the level that also spreads the work over several agents. */
  isTop: boolean;
  speed: Speed;
}

/** Where each role's settings stand in a chat. */
export const ROLE_FIELDS = {
  agent: { model: "coderChoiceId", effort: "effort", fast: "fast", ultrafast: "ultrafast" },
  reviewer: {
    model: "reviewerChoiceId",
    effort: "reviewerEffort",
    fast: "reviewerFast",
    ultrafast: "reviewerUltrafast",
  },
} as const;

/** The level that was asked for, whether or not the agent offers it. */
export function currentApprovalLevel(chat: ShownChat): ApprovalLevel {
  return normalizeLevel(chat?.approvalLevel ?? readStored(LAST_APPROVAL_KEY));
}

/** The focused pane's settings, or a given chat's. The login is saved on the chat, and travels with no message. */
export function composerSettings(chat = activeChatRecord()): Partial<ComposerSettings> {
  const coder = pickedModel(chat, "agent");
  const reviewer = pickedModel(chat, "reviewer");
  const effort = keptEffort(chat, "agent", coder);
  const speed = currentSpeed(chat, "agent", coder);
  const reviewerSpeed = currentSpeed(chat, "reviewer", reviewer);
  return {
    coderChoiceId: coder,
    reviewerChoiceId: reviewer,
    coderAuto: isAutoId(coder),
    reviewerAuto: isAutoId(reviewer),
    // Left out for a model without levels, so that the chat keeps its level for a later model.
    ...(effort && { effort }),
    reviewerEffort: keptEffort(chat, "reviewer", reviewer),
    fast: speed === "fast",
    reviewerFast: reviewerSpeed === "fast",
    ultrafast: speed === "ultrafast",
    reviewerUltrafast: reviewerSpeed === "ultrafast",
    mode: currentMode(chat),
    approvalLevel: currentApprovalLevel(chat),
  };
}

/** The choice id of a role's model. The reviewer's is empty while review is off. */
export function pickedModel(chat: ShownChat, role: Role): string {
  if (role === "reviewer") return chat ? pickerIdOf(chat, role) : newChatChoices().reviewerChoiceId;
  // A chat that was made before the first list of models came has none of its own.
  return chat ? pickerIdOf(chat, role) || usualCoderId() : newChatCoderId();
}

/** A role as the focused pane has it, which is what menus and keys act on. */
export function activeRole(role: Role): RoleState {
  return roleState(activeChatRecord(), role);
}

export function roleState(chat: ShownChat, role: Role): RoleState {
  const picked = pickedModel(chat, role);
  const on = role === "agent" || picked !== "";
  const choiceId = on ? picked : reviewerModelFor(pickedModel(chat, "agent"));
  const { effortLevels, topEffort } = effortInfo(choiceId);
  const effort = currentEffort(chat, role, choiceId);
  return {
    role,
    on,
    choiceId,
    choice: choiceFor(choiceId),
    levels: effortLevels,
    effort,
    isTop: on && effort !== "" && effort === topEffort,
    speed: currentSpeed(chat, role, choiceId),
  };
}

/**
 * The stored effort level, or the nearest one that this model has. A chat without a stored level gets the
 * model's default. Only a new chat, and one that came with its project's folder, gets the level last used.
 */
export function currentEffort(chat: ShownChat, role: Role, choiceId: string): EffortLevel | "" {
  const { effortLevels, defaultEffort } = effortInfo(choiceId);
  if (!effortLevels.length) return "";
  const name = ROLE_FIELDS[role].effort;
  const stored = chat?.[name] || ((!chat || chat.isForeign) && readLastModels()[name]);
  return stored ? nearestEffort(stored, effortLevels) : defaultEffort || middleLevel(effortLevels);
}

/**
 * The level that a message leaves in its chat: the stored one also where the model lacks it and runs at the nearest,
 * since the next model may have it.
 */
function keptEffort(chat: ShownChat, role: Role, choiceId: string): EffortLevel | "" {
  const effort = currentEffort(chat, role, choiceId);
  return effort && (chat?.[ROLE_FIELDS[role].effort] || effort);
}

/** The stored speed, when this model has it. */
export function currentSpeed(chat: ShownChat, role: Role, choiceId: string): Speed {
  const choice = choiceFor(choiceId);
  const stored = chat ?? newChatChoices();
  if (choice?.ultrafast && stored[ROLE_FIELDS[role].ultrafast]) return "ultrafast";
  return choice?.fast && stored[ROLE_FIELDS[role].fast] ? "fast" : "standard";
}

/** The reviewer offered while review is off: the one chosen last, or a second opinion from another agent. */
function reviewerModelFor(agentChoiceId: string): string {
  const offered = listedChoices();
  const remembered = readReviewerModel();
  const reviewer =
    offered.find(({ id }) => id === remembered) ??
    offered.find(({ cli }) => cli !== cliOf(agentChoiceId)) ??
    offered[0];
  return reviewer?.id ?? "";
}
