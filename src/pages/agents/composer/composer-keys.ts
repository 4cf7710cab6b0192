/** The keys of the message box, and Escape, which stops an answer from anywhere in the view. */

import { activeChatBody } from "../model/chats/selection.ts";
import { viewIsShown } from "../model/frame.ts";
import { popupIsOpen } from "../model/popups.ts";
import { isAnswering, processesToStop, queueFor } from "../model/sending/send-state.ts";
import { steerTo, stopAnswering } from "../model/sending/stop-answering.ts";
import { roleState } from "../model/settings/composer-settings.ts";
import { setEffort } from "../model/settings/settings-changes.ts";
import { state } from "../model/state.ts";
import { waitingApprovals } from "../turns/approval/approval-answer.ts";
import { part } from "./composer-elements.ts";
import { submitComposer } from "./submit-composer.ts";

/** The code of a key that an input method took. The Enter that ends a composition can come with only this sign. */
const INPUT_METHOD_KEY = 229;

export function onComposerKey(event: KeyboardEvent): void {
  if (belongsToInputMethod(event)) return;
  if (event.key === "Enter" && !event.shiftKey) {
    event.preventDefault();
    submitComposer();
  } else if (event.key === "Tab" && event.shiftKey && !hasCommandKey(event)) stepEffort(event);
}

export function stopOnEscape(event: KeyboardEvent): void {
  const plain = !event.repeat && !event.shiftKey && !hasCommandKey(event) && !belongsToInputMethod(event);
  if (event.key !== "Escape" || !plain || event.defaultPrevented || !viewIsShown() || popupIsOpen()) return;
  const chatId = state.activeChatId;
  if (!chatId) return;

  // Outside the composer Escape closes things, and must not end a server by accident.
  const stopsProcesses = processesToStop(chatId) && part("agentComposer").contains(document.activeElement);
  if (!isAnswering(chatId) && !stopsProcesses) return;
  event.preventDefault();
  const next = isAnswering(chatId) && queueFor(chatId).find((message) => !message.parked);
  void (next ? steerTo(chatId, next) : stopAnswering(chatId));
}

/** The key keeps its usual effect with no levels to step through, and while it is the way up to a waiting request. */
function stepEffort(event: KeyboardEvent): void {
  if (waitingApprovals(activeChatBody()).length) return;
  const { levels, effort } = roleState("agent");
  const next = effort && levels[(levels.indexOf(effort) + 1) % levels.length];
  if (!next || levels.length < 2) return;
  event.preventDefault();
  setEffort("agent", next);
}

function belongsToInputMethod(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === INPUT_METHOD_KEY;
}

function hasCommandKey(event: KeyboardEvent): boolean {
  return event.metaKey || event.ctrlKey || event.altKey;
}
