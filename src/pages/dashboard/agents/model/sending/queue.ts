/** What the user does to the messages that wait for a chat's agent. */
import { rememberComposer } from "../chats/draft-edits.ts";
import { draftOf, focusComposer, readComposer, replaceDraft } from "../chats/message-box.ts";
import { paneForChat } from "../panes.ts";
import { announce } from "../view-events.ts";
import { leaveQueue } from "../work/chat-work.ts";
import { queueFor } from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";
import { paragraphs } from "./composer-message.ts";

/** The user takes a message back. False when it is gone already. */
export function removeQueued(chatId: string, message: ComposerMessage): boolean {
  if (!queueFor(chatId).includes(message)) return false;
  const wasAwaited = leaveQueue(chatId, message.id);
  if (wasAwaited) announce({ kind: "steer-dropped", chatId });
  return true;
}

/** Moves a waiting message into a chat's draft, after what is there already. */
export function editQueued(chatId: string, message: ComposerMessage, intoChatId = chatId): void {
  if (!removeQueued(chatId, message)) return;
  const pane = paneForChat(intoChatId);
  const { text, attachments, pastes } = pane ? readComposer(pane) : draftOf(intoChatId);
  if (pane) rememberComposer(pane);
  replaceDraft(intoChatId, {
    text: paragraphs(text.trim(), message.text),
    attachments: [...attachments, ...message.attachments],
    pastes: [...pastes, ...message.pastes],
  });
  // The user may have moved on while the agent gave the message back.
  if (pane?.isFocused) focusComposer();
}
