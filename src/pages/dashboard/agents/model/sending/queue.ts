/** What the user does to the messages that wait for a chat's agent. */
import { pastesIn, replaceTokens } from "../../../../../common/rules/composer/paste-tokens.ts";
import { paragraphs } from "../../../../../common/rules/paragraphs.ts";
import { joinDraft, rememberComposer } from "../chats/draft-edits.ts";
import { draftOf, focusComposer, pasteFromFile, readComposer, replaceDraft } from "../chats/message-box.ts";
import { paneForChat } from "../panes.ts";
import { announce } from "../view-events.ts";
import { leaveQueue } from "../work/chat-work.ts";
import { queueFor } from "../work/send-state.ts";
import type { ComposerMessage, Draft } from "../work/unsent.ts";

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
  const draft = pane ? readComposer(pane) : draftOf(intoChatId);
  if (pane) rememberComposer(pane);
  const { text, ...files } = joinDraft(draft, draftFrom(message));
  replaceDraft(intoChatId, { text: paragraphs(draft.text.trim(), text), ...files });
  // The user may have moved on while the agent gave the message back.
  if (pane?.isFocused) focusComposer();
}

/** The message as it stood in the box. There, a saved paste is a token and not an attached file. */
function draftFrom({ text, attachments, pastes }: ComposerMessage): Draft {
  const unsaved = pastes.map(({ token }) => token);
  const saved = pastesIn(
    replaceTokens(text, (token) => (unsaved.includes(token) ? "" : token)),
    attachments.map(({ path }) => path),
  );
  return {
    text,
    attachments: attachments.filter(({ path }) => !saved.some((paste) => paste.path === path)),
    pastes: [...pastes, ...saved.map(({ token, path }) => pasteFromFile(token, path))],
  };
}
