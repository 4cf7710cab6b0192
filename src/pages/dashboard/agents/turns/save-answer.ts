/** Keeping a copy of an answer with its chat, where no later retry or deletion can change it. */

import type { OpenedChat, SavedAnswer } from "../../../../common/contract/records/chat.ts";
import { describe, h } from "../../../design/elements.ts";
import { iconButton, onPress } from "../../../design/icon-button.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { flashNote } from "../model/notes.ts";
import { announce } from "../model/view-events.ts";

type AnswerToSave = Pick<SavedAnswer, "id" | "text" | "model" | "userId" | "at">;

const SAVED_NOTICE_MS = 4000;
const REMOVED_NOTICE_MS = 1600;

/** The button, and the place beside it where the result shows for a moment. */
export function saveAnswerControls(chat: OpenedChat, answer: AnswerToSave): HTMLElement[] {
  const button = iconButton("bookmark", "");
  button.classList.add("agent-save-answer");
  Object.assign(button.dataset, { savedIn: chat.id, answerId: answer.id });
  paintSaveButton(button, chat.savedAnswers?.some(({ id }) => id === answer.id) ?? false);
  const result = h("span", { class: "agent-save-result", role: "status" });

  let clearing = 0;
  onPress(button, async () => {
    const on = button.ariaPressed !== "true";
    if (!(await setAnswerSaved(chat.id, answer, on))) return;
    paintSaveButton(button, on);
    result.replaceChildren(on ? savedLink(chat.id, answer.id) : "Removed from Artifacts");
    clearTimeout(clearing);
    clearing = window.setTimeout(() => result.replaceChildren(), on ? SAVED_NOTICE_MS : REMOVED_NOTICE_MS);
  });
  return [button, result];
}

function savedLink(chatId: string, answerId: string): HTMLElement {
  const click = () => announce({ kind: "artifacts-asked", chatId, highlightId: itemOf(answerId) });
  return h(
    "button",
    { type: "button", "data-analytics-id": "artifacts_saved_link", click },
    "Saved to Artifacts",
  );
}

const itemOf = (answerId: string) => `answer:${answerId}`;

/** Returns whether the main process has done it. If not, the user was told. */
export async function setAnswerSaved(chatId: string, answer: AnswerToSave, on: boolean): Promise<boolean> {
  const address = addressOf(chatId);
  const reply = address
    ? await answerOf(
        window.zpAgent.chatSavedAnswer({ ...address, action: on ? "save" : "remove", ...answer }),
      )
    : ({ ok: false, error: "This chat has no project folder." } as const);
  if (!reply.ok) {
    flashNote(reply.error || `That answer could not be ${on ? "saved" : "removed"}.`, "error");
    return false;
  }
  applySavedAnswers(chatId, reply.savedAnswers, on ? itemOf(answer.id) : "");
  return true;
}

export function applySavedAnswers(chatId: string, savedAnswers: SavedAnswer[], highlightId = ""): void {
  const chat = loaded.chatById.get(chatId);
  if (chat) chat.savedAnswers = savedAnswers;
  for (const button of document.querySelectorAll<HTMLElement>(`[data-saved-in="${CSS.escape(chatId)}"]`))
    paintSaveButton(
      button,
      savedAnswers.some(({ id }) => id === button.dataset.answerId),
    );
  announce({ kind: "answers-saved", chatId, highlightId });
}

function paintSaveButton(button: HTMLElement, on: boolean): void {
  button.ariaPressed = String(on);
  // Analytics reads the name before the click acts, so the name says what the next click will do.
  button.dataset.analyticsId = on ? "artifacts_unsave_answer" : "artifacts_save_answer";
  describe(button, on ? "Saved to Artifacts. Click to remove." : "Save to Artifacts");
}
