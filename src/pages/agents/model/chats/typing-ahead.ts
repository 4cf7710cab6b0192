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
  /** What its message box will begin with, as typed so far. */
  words: (): string => "",
}));

export async function typeAheadOf(make: () => Making): Promise<void> {
  // With no chat on screen there is nothing to take: the new one gets all that is in the box anyway.
  const from = state.activeChatId;
  const typing = watchTyping(from ?? NO_CHAT);
  const making = answerWithin(LONGEST_HOLD_MS, make())
    .then((chat) => {
      if (chat) putFirst(chat.id, typing.take());
      return chat;
    })
    .finally(() => {
      if (typingAhead.chat === making) typingAhead.chat = null;
    });
  typingAhead.chat = making;
  typingAhead.words = () => {
    const inBox = messageBox(focusedPane()).value;
    if (!from) return inBox;
    // The new chat comes on screen before it has been given what was typed.
    return state.activeChatId === from ? typing.words() : typing.words() + inBox;
  };
  await making;
}

/** Tells what has been put in at the caret of the chat's draft since, and takes it out. */
function watchTyping(chatId: string): { words(): string; take(): Draft } {
  const box = messageBox(focusedPane());
  const before = box.value;
  // A key that is pressed elsewhere takes the caret to the end.
  const hasCaret = document.activeElement === box;
  const head = before.slice(0, hasCaret ? box.selectionStart : before.length);
  const tail = before.slice(hasCaret ? box.selectionEnd : before.length);
  const words = () => {
    const { text } = draftOf(chatId);
    const isAddition = text !== before && text.startsWith(head) && text.slice(head.length).endsWith(tail);
    return isAddition ? text.slice(head.length, text.length - tail.length) : "";
  };
  const take = () => {
    const { attachments, pastes } = draftOf(chatId);
    const typed = words();
    const isTyped = ({ token }: { token: string }) => typed.includes(token);
    if (typed)
      replaceDraft(chatId, { text: before, attachments, pastes: pastes.filter((held) => !isTyped(held)) });
    return { text: typed, attachments: [], pastes: pastes.filter(isTyped) };
  };
  return { words, take };
}

function putFirst(chatId: string, typed: Draft): void {
  if (!typed.text) return;
  const { text, attachments, pastes } = draftOf(chatId);
  replaceDraft(chatId, { text: typed.text + text, attachments, pastes: [...typed.pastes, ...pastes] });
}
