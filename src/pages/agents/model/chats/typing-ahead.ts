/**
 * Making a chat takes a moment, and longer with a worktree of its own. What the user types and sends meanwhile is meant
 * for it, and must not reach the agent that is still on screen.
 */
import { answerWithin } from "../late-answers.ts";
import { ownState } from "../own-state.ts";
import { focusedPane } from "../panes.ts";
import type { Draft } from "../sending/unsent.ts";
import { state } from "../state.ts";
import { draftOf, messageBox, replaceDraft } from "./message-box.ts";
import { NO_CHAT } from "./start-chat.ts";

/** A chat that takes longer, as on a folder that doesn't answer, must not keep the others from sending. */
const LONGEST_HOLD_MS = 60_000;

type Making = Promise<{ id: string } | undefined>;

export const typingAhead = ownState(() => ({
  /** The chat that the user has asked for and doesn't see yet. */
  chat: null as Making | null,
}));

export async function typeAheadOf(make: () => Making): Promise<void> {
  // With no chat on screen there is nothing to take: the new one gets all that is in the box anyway.
  const takeTyped = watchTyping(state.activeChatId ?? NO_CHAT);
  const making = answerWithin(LONGEST_HOLD_MS, make())
    .then((chat) => {
      if (chat) putFirst(chat.id, takeTyped());
      return chat;
    })
    .finally(() => {
      if (typingAhead.chat === making) typingAhead.chat = null;
    });
  typingAhead.chat = making;
  await making;
}

/** The answer takes out of the chat's draft what has been put in at the caret since. */
function watchTyping(chatId: string): () => Draft {
  const box = messageBox(focusedPane());
  const before = box.value;
  // A key that is pressed elsewhere takes the caret to the end.
  const hasCaret = document.activeElement === box;
  const head = before.slice(0, hasCaret ? box.selectionStart : before.length);
  const tail = before.slice(hasCaret ? box.selectionEnd : before.length);
  return () => {
    const { text, attachments, pastes } = draftOf(chatId);
    const isAddition = text !== before && text.startsWith(head) && text.slice(head.length).endsWith(tail);
    const typed = isAddition ? text.slice(head.length, text.length - tail.length) : "";
    const isTyped = ({ token }: { token: string }) => typed.includes(token);
    if (typed)
      replaceDraft(chatId, { text: before, attachments, pastes: pastes.filter((held) => !isTyped(held)) });
    return { text: typed, attachments: [], pastes: pastes.filter(isTyped) };
  };
}

function putFirst(chatId: string, typed: Draft): void {
  if (!typed.text) return;
  const { text, attachments, pastes } = draftOf(chatId);
  replaceDraft(chatId, { text: typed.text + text, attachments, pastes: [...typed.pastes, ...pastes] });
}
