/** The changes the composer's controls make. Each is remembered for new chats, and saved on the chat on screen. */

import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import type { EffortLevel, ListedModel } from "../../../../../common/contract/records/clis.ts";
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { isAutoId } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { writeChatSettings } from "../chats/chat-settings.ts";
import { addressOf } from "../chats/listed-chats.ts";
import { activeChatRecord, activeSpace, chatRecordOf } from "../chats/selection.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import { objectionToAgent, sayFromWhenOn } from "./approval-level.ts";
import {
  activeRole,
  composerSettings,
  currentSpeed,
  pickedModel,
  ROLE_FIELDS,
  type Speed,
} from "./composer-settings.ts";
import { saveLastModels } from "./last-models.ts";
import { redrawLimitOffers } from "./logins.ts";
import { pickerIdOf, type Role } from "./model-choices.ts";
import { rememberModelPick, rememberRecentModel, rememberReviewerModel } from "./model-memory.ts";
import { newChatChoices } from "./new-chat-defaults.ts";
import { resolveMode } from "./output-mode.ts";

/** A pick in the model list. The stored level stays, and shows as the nearest one the new model has. */
export function pickModel(role: Role, choice: ListedModel): void {
  const before = activeRole(role);
  // The old model is remembered too, so that the user can return to it with one pick.
  rememberRecentModel(before.choiceId);
  rememberRecentModel(choice.id);
  rememberModelPick(choice.id);
  if (role === "reviewer") rememberReviewerModel(choice.id);
  redraw.composer();
  if (!before.on) return;

  applyComposerModels({ [ROLE_FIELDS[role].model]: choice.id });
  // Cursor has a model for each effort level, so picking a model also sets the level.
  if (choice.cli === "cursor" && choice.defaultEffort) setEffort(role, choice.defaultEffort);
  if (currentSpeed(activeChatRecord(), role, choice.id) !== before.speed) setSpeed(role, "standard");
  if (role === "agent") flashNote(objectionToAgent(activeChatRecord(), choice.cli), "error");
}

function applyComposerModels({
  coderChoiceId = pickedModel(activeChatRecord(), "agent"),
  reviewerChoiceId = pickedModel(activeChatRecord(), "reviewer"),
}): void {
  const models = { coderChoiceId, reviewerChoiceId };
  saveLastModels(models);
  const chat = activeChatRecord();
  if (!chat) Object.assign(newChatChoices(), models);
  // With another agent, the chat's login no longer fits.
  const otherAgent = chat && cliOf(chat.coderChoiceId) !== cliOf(coderChoiceId);
  saveComposerSettings({
    ...models,
    coderAuto: isAutoId(coderChoiceId),
    reviewerAuto: isAutoId(reviewerChoiceId),
    ...(otherAgent && { accountId: "" }),
  });
  redraw.lists();
}

export function setEffort(role: Role, effort: EffortLevel): void {
  const values = { [ROLE_FIELDS[role].effort]: effort };
  saveLastModels(values);
  saveComposerSettings(values);
}

export function setSpeed(role: Role, speed: Speed): void {
  const { fast, ultrafast } = ROLE_FIELDS[role];
  const values = { [fast]: speed === "fast", [ultrafast]: speed === "ultrafast" };
  if (!activeChatRecord()) Object.assign(newChatChoices(), values);
  saveComposerSettings(values);
}

/** An empty id turns review off. */
export function setReview(reviewerChoiceId: string, effort: EffortLevel | "" = ""): void {
  if (reviewerChoiceId !== pickedModel(activeChatRecord(), "reviewer"))
    applyComposerModels({ reviewerChoiceId });
  rememberReviewerModel(reviewerChoiceId);
  if (reviewerChoiceId && effort) setEffort("reviewer", effort);
}

export function setMode(modeId: string): void {
  const { id: mode, label } = resolveMode(modeId);
  const chat = activeChatRecord();
  saveLastModels({ mode });
  // For a saved chat the main process records the change.
  if (chat) sayFromWhenOn(chat, `is in ${label}`);
  else productEvent("agent_mode_changed", { mode });
  saveComposerSettings({ mode });
  // Agents that can't ask for approval can still plan, so the mode decides which ones are offered.
  redrawLimitOffers();
}

/**
 * Saves settings on the chat on screen, if there is one. Nobody waits for the answer: the main process takes
 * them in before a message that is sent after them.
 */
export function saveComposerSettings(values: Partial<ComposerSettings>): void {
  redraw.composer();
  const chat = activeChatRecord();
  const space = activeSpace();
  if (!chat || !space) return;
  const models = { coderChoiceId: pickerIdOf(chat, "agent"), reviewerChoiceId: pickerIdOf(chat, "reviewer") };
  writeChatSettings(chat.id, values);
  window.zpAgent
    .chatSetModels({ repoPath: space.path, chatId: chat.id, ...models, ...values })
    .catch(() => {});
}

/**
 * A queued message runs with the settings that it was written with, and the main process has just saved them
 * as the chat's, except for the mode and the approval level. What the user has chosen since is for the next
 * message, so it is saved again.
 */
export function keepChosenSettings(chatId: string, sent: Partial<ComposerSettings>): void {
  const chat = chatRecordOf(chatId);
  const address = addressOf(chatId);
  const [chosen, used] = [composerSettings(chat), sent].map(({ mode, approvalLevel, ...others }) => others);
  if (!chat || !address || JSON.stringify(chosen) === JSON.stringify(used)) return;
  const { accountId } = chat;
  writeChatSettings(chatId, { ...chosen, accountId });
  window.zpAgent.chatSetModels({ ...address, ...chosen, accountId }).catch(() => {});
}
