/** The keys of the message box, and what the view's Escape does to a running turn. */

import type { StopScope } from "../../../../common/contract/turns.ts";
import { effortLabel } from "../../../../common/rules/clis/effort-levels.ts";
import { belongsToInputMethod, hasCommandKey } from "../../../shared/key-presses.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import { helpersOut, tasksTab } from "../model/live/tasks-tab.ts";
import { focusedPane, type Pane } from "../model/panes.ts";
import { steerTo, stopAnswering } from "../model/sending/stop-answering.ts";
import { activeRole } from "../model/settings/composer-settings.ts";
import { setEffort } from "../model/settings/settings-changes.ts";
import { say } from "../model/spoken-line.ts";
import { state } from "../model/state.ts";
import { announce } from "../model/view-events.ts";
import { workOf } from "../model/work/chat-work.ts";
import { isAnswering, isWriting, queueFor } from "../model/work/send-state.ts";
import { waitingApprovals } from "../turns/approval/approval-answer.ts";
import { goToOpenCard } from "../turns/approval/approval-node.ts";
import { composerEditKey } from "./editing/edit-keys.ts";
import { stepPromptHistory } from "./editing/recall.ts";
import { submitComposer } from "./submit-composer.ts";
import { acceptSuggestion } from "./suggestions.ts";

export function onComposerKey(pane: Pane, event: KeyboardEvent): void {
  if (belongsToInputMethod(event)) return;
  if (composerEditKey(pane, event) || fillsBox(pane, event)) event.preventDefault();
  else if (event.key === "Enter" && !event.shiftKey) {
    event.preventDefault();
    submitComposer();
  } else if (event.key === "ArrowLeft" && opensHelpers(pane, event)) {
    event.preventDefault();
    announce({ kind: "tasks-toggled", chatId: pane.chatId! });
  } else if (event.key === "Tab" && !hasCommandKey(event)) {
    if (event.shiftKey) stepEffort(event);
    else if (goToOpenCard(pane)) event.preventDefault();
  }
}

function fillsBox(pane: Pane, event: KeyboardEvent): boolean {
  if (event.shiftKey || hasCommandKey(event)) return false;
  if (event.key === "Tab") return acceptSuggestion(pane);
  return /^Arrow(Up|Down)$/.test(event.key) && stepPromptHistory(pane, event.key === "ArrowUp" ? -1 : 1);
}

/** The Left key opens the chat's helpers from an empty box, where it has nothing else to do. */
function opensHelpers({ chatId }: Pane, event: KeyboardEvent): boolean {
  const isEmpty = (event.target as HTMLTextAreaElement).value === "";
  return (
    isEmpty &&
    !event.shiftKey &&
    !hasCommandKey(event) &&
    chatId !== null &&
    helpersOut(chatId) > 0 &&
    !tasksTab.isOnScreen()
  );
}

/**
 * What Escape ends in the active chat. The key also closes things, so it must not end a server by accident,
 * and never ends a job.
 */
function endsByKey(): StopScope | undefined {
  const chatId = state.activeChatId;
  if (isAnswering(chatId)) return isWriting(chatId) ? "answer" : undefined;
  const { processes } = workOf(chatId);
  const runs = processes?.busy || processes?.jobs.some(({ ready }) => ready);
  const isInComposer = focusedPane().part("agentComposer").contains(document.activeElement);
  return runs && isInComposer ? "servers" : undefined;
}

export const canStopByKey = (): boolean => endsByKey() !== undefined;

/** Stops the active chat's work. A message that waits behind an answer goes next. */
export function stopOrSteer(): void {
  const chatId = state.activeChatId;
  const ends = endsByKey();
  if (!chatId || !ends) return;
  const next = ends === "answer" && queueFor(chatId).find((message) => !message.parked);
  void (next ? steerTo(chatId, next) : stopAnswering(chatId, ends));
}

/**
 * Shift+Tab steps the effort level. It keeps its usual effect if there are no levels, and while a request
 * waits above the box, to which it leads.
 */
function stepEffort(event: KeyboardEvent): void {
  if (waitingApprovals(chatBodyOf(state.activeChatId)).length) return;
  const { levels, effort } = activeRole("agent");
  const next = effort && levels[(levels.indexOf(effort) + 1) % levels.length];
  if (!next || levels.length < 2) return;
  event.preventDefault();
  setEffort("agent", next);
  // A user who pressed it to go back, as elsewhere, must hear what it did: a higher level costs more.
  say(`Effort: ${effortLabel(next)}`);
}
