/** Taking what the composer holds as a message. */

import { forgetEdits } from "../model/chats/draft-edits.ts";
import { readComposer, replaceDraft } from "../model/chats/message-box.ts";
import { rememberPrompt } from "../model/chats/prompt-history.ts";
import { focusedPane, type Pane } from "../model/panes.ts";
import { composeMessage } from "../model/sending/composer-message.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { state } from "../model/state.ts";
import type { ComposerMessage, HeldPaste } from "../model/work/unsent.ts";
import { suggestions } from "./suggestions.ts";

export function composerIsEmpty(pane: Pane): boolean {
  const { text, attachments, pastes } = readComposer(pane);
  return !/\S/.test(text) && !attachments.length && !pastes.length;
}

/**
 * Empties the focused pane's composer into a message, but for what was typed after the words that Enter was pressed on.
 * Nothing is taken when it holds nothing that can be sent yet.
 */
export function takeComposer(pressedOn: string): ComposerMessage | undefined {
  const draft = readComposer(focusedPane());
  const later = typedAfter(pressedOn, draft.text);
  const text = draft.text.slice(0, draft.text.length - later.length);
  const isLater = ({ token }: HeldPaste) => token !== "" && later.includes(token);
  const pastes = draft.pastes.filter((held) => !isLater(held));
  const message = composeMessage({ ...draft, text, pastes }, composerSettings());
  if (!message) return undefined;

  const chatId = state.activeChatId ?? "";
  const taken = suggestions.taken;
  const wordsAlone = !message.attachments.length && !message.pastes.length;
  message.suggested = wordsAlone && taken?.chatId === chatId && taken.text === message.text;
  suggestions.taken = null;
  suggestions.byChat.delete(chatId);
  void rememberPrompt(chatId, text);
  replaceDraft(chatId, { text: later, attachments: [], pastes: draft.pastes.filter(isLater) });
  forgetEdits(chatId);
  return message;
}

/** Nothing once the words themselves were changed: then all of the box is what the user wants to send. */
function typedAfter(pressedOn: string, text: string): string {
  const later = /\S/.test(pressedOn) && text.startsWith(pressedOn) ? text.slice(pressedOn.length) : "";
  return /\S/.test(later) ? later : "";
}
