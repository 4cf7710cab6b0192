/** Taking what the composer holds as a message. */

import type { Attachment } from "../../../../common/contract/records/chat-message.ts";
import { typingAhead } from "../model/actions/typing-ahead.ts";
import { forgetEdits } from "../model/chats/draft-edits.ts";
import { draftOf, readComposer, replaceDraft } from "../model/chats/message-box.ts";
import { rememberPrompt } from "../model/chats/prompt-history.ts";
import type { ShownChat } from "../model/chats/selection.ts";
import { type Pane, paneForChat } from "../model/panes.ts";
import { composeMessage } from "../model/sending/composer-message.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { connectorContext, TamselConnectors } from "../model/settings/connectors.ts";
import type { ComposerMessage, HeldPaste } from "../model/work/unsent.ts";
import { suggestions } from "./suggestions.ts";

export function composerIsEmpty(pane: Pane): boolean {
  const { text, attachments, pastes } = readComposer(pane);
  return !/\S/.test(text) && !attachments.length && !pastes.length;
}

/**
 * Empties a chat's draft into a message, but for what was typed after the words that Enter was pressed on. Nothing is
 * taken when it holds nothing that can be sent yet.
 */
export function takeMessage(chat: NonNullable<ShownChat>, pressedOn: string): ComposerMessage | undefined {
  const pane = paneForChat(chat.id);
  const draft = pane ? readComposer(pane) : draftOf(chat.id);
  const later = typedAfter(pressedOn, draft.text);
  const text = draft.text.slice(0, draft.text.length - later.length);
  const isLater = ({ token }: HeldPaste) => token !== "" && later.includes(token);
  const pastes = draft.pastes.filter((held) => !isLater(held));
  // What was pasted after Ctrl+T stands in this box until the new chat is there.
  const isForNewChat = (file: Attachment) => typingAhead.hasFile(chat.id, file);
  const attachments = draft.attachments.filter((file) => !isForNewChat(file));
  const composed = composeMessage({ text, attachments, pastes }, composerSettings(chat));
  if (!composed) return undefined;

  const taken = suggestions.taken;
  const wordsAlone = !composed.attachments.length && !composed.pastes.length;
  suggestions.taken = null;
  suggestions.byChat.delete(chat.id);
  // Done a little later: it asks the main process something, and the message must not wait for that.
  queueMicrotask(() => void rememberPrompt(chat.id, text, pastes));
  replaceDraft(chat.id, {
    text: later,
    attachments: draft.attachments.filter(isForNewChat),
    pastes: draft.pastes.filter(isLater),
  });
  typingAhead.startChanged(chat.id, text, "");
  forgetEdits(chat.id);
  return {
    ...composed,
    suggested: wordsAlone && taken?.chatId === chat.id && taken.text === composed.text,
    // The chat on screen may be another one, with accounts of its own.
    connectorConnectionIds: TamselConnectors.snapshot(connectorContext(chat.id)),
  };
}

/**
 * What was typed after the words on which Enter was pressed. Empty if those words were changed, since the
 * user then wants to send all that is in the box.
 */
export function typedAfter(pressedOn: string, text: string): string {
  const later = text.startsWith(pressedOn) ? text.slice(pressedOn.length) : "";
  return /\S/.test(later) ? later : "";
}
