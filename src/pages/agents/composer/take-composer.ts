/** Taking what the composer holds as a message. */

import { forgetEdits } from "../model/chats/draft-edits.ts";
import { forgetDraft, readComposer } from "../model/chats/message-box.ts";
import { rememberPrompt } from "../model/chats/prompt-history.ts";
import { focusedPane, type Pane } from "../model/panes.ts";
import { composeMessage } from "../model/sending/composer-message.ts";
import type { ComposerMessage } from "../model/sending/unsent.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { state } from "../model/state.ts";
import { suggestions } from "./suggestions.ts";

export function composerIsEmpty(pane: Pane): boolean {
  const { text, attachments, pastes } = readComposer(pane);
  return !/\S/.test(text) && !attachments.length && !pastes.length;
}

/** Empties the focused pane's composer into a message. Nothing is taken when it holds nothing that can be sent yet. */
export function takeComposer(): ComposerMessage | undefined {
  const message = composeMessage(readComposer(focusedPane()), composerSettings());
  if (!message) return undefined;

  const chatId = state.activeChatId ?? "";
  const taken = suggestions.taken;
  const wordsAlone = !message.attachments.length && !message.pastes.length;
  message.suggested = wordsAlone && taken?.chatId === chatId && taken.text === message.text;
  suggestions.taken = null;
  suggestions.byChat.delete(chatId);
  void rememberPrompt(chatId, readComposer(focusedPane()).text);
  forgetDraft(chatId);
  forgetEdits(chatId);
  return message;
}
