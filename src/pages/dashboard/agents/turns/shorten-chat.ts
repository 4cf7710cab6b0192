/** What deleting, retrying and editing have in common: all take messages out of a chat that is at rest. */
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import type { Shortened } from "../../../../common/contract/turns.ts";
import { dialog } from "../../../design/dialog.ts";
import { countLabel } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { loadChat } from "../model/chats/chat-loading.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { flashNote } from "../model/notes.ts";
import { keepNotices, showNotice, storedOffers } from "../model/notices.ts";
import { ownState } from "../model/own-state.ts";
import { sendIdOf } from "../model/sending/hand-over.ts";
import { replaceBegins, replaceEnds } from "../model/work/chat-work.ts";
import { isAnswering } from "../model/work/send-state.ts";
import type { ComposerMessage } from "../model/work/unsent.ts";

const ACTIONS = {
  delete: { operation: "chatDeleteExchange", failure: "Could not delete that message." },
  retry: { operation: "chatRewind", failure: "Could not retry that answer." },
  edit: { operation: "chatRewind", failure: "Could not edit that message." },
  "put it back": { operation: "chatUndoRewind", failure: "Could not put that back." },
} as const;

const PUT_BACK = "Put back. What had taken its place was taken out.";
const AGAIN = "The edit was made again.";

type Action = keyof typeof ACTIONS;

const replacements = ownState(() => ({ sendIds: new Set<string>() }));

/** Whether it took an earlier message's place, as an edit does, and so doesn't carry the chat on. */
export function isReplacement(message: ChatMessage): boolean {
  return replacements.sendIds.has(sendIdOf(message) ?? "");
}

/** Returns whether the chat is answering, and then tells the user why they can't do that now. */
export function refuseWhileAnswering(chatId: string, action: Action): boolean {
  if (!isAnswering(chatId)) return false;
  flashNote(`That agent is still answering. Stop it first, then ${action}.`, "error");
  return true;
}

/** Both Return and Escape leave the chat as it is. */
export function askToTakeOut(
  later: number,
  why: string,
  { label, act }: { label: string; act(): void },
): void {
  dialog.open({
    kind: "alert",
    icon: "undo",
    title: `Take ${countLabel(later, "later exchange")} out of this chat?`,
    text: `${why} Files keep the changes that were made since.`,
    buttons: [
      { label, danger: true, act },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}

/**
 * Returns what the main process did, or null after a failure, which is told. Putting something back may take out only as
 * many later exchanges as `agreed`: when there are more, `ask` is given their number.
 */
export async function shortenChat(
  action: Action,
  chatId: string,
  messageId: string,
  { agreed = 0, ask }: { agreed?: number; ask?(later: number): void } = {},
): Promise<Shortened | null> {
  const address = addressOf(chatId);
  if (!address) return null;
  const { operation, failure } = ACTIONS[action];
  const answer = await answerOf(
    window.zpAgent[operation]({ ...address, messageId, ...(agreed > 0 && { later: agreed }) }),
  );
  if (!answer.ok) {
    if ("later" in answer && typeof answer.later === "number") ask?.(answer.later);
    else flashNote(answer.error || failure, "error");
    return null;
  }
  // Read again: the chat in the answer is not cut into pages, and doesn't say that older messages exist.
  await loadChat(chatId, { live: true });
  void refreshChats();
  return answer;
}

/**
 * What an edit took out changes places with what has been said since, which can then be had back in its turn. Each way has
 * a pile of its own, whose last one goes first: what an earlier edit took out follows a message that a later one may have
 * taken out too.
 */
export function offerToPutBack(
  chatId: string,
  messageId: string,
  text: string,
  { isPassing = false } = {},
): void {
  const isUndone = text === PUT_BACK;
  const button = { label: isUndone ? "Undo that" : "Put back", act };
  const pile = isUndone ? "put back" : "edits";
  const holds = isPassing ? undefined : () => true;
  const offer = () =>
    showNotice(chatId, { text, putsBack: messageId, pile, ...(holds && { holds }), button });
  function ask(later: number): void {
    askToTakeOut(later, "What was there before comes back in their place. You can undo that.", {
      label: button.label,
      act() {
        keepNotices(chatId, ({ putsBack }) => putsBack !== messageId);
        void act(later);
      },
    });
  }
  async function act(agreed = 0): Promise<void> {
    const done =
      !refuseWhileAnswering(chatId, "put it back") &&
      (await shortenChat("put it back", chatId, messageId, { agreed, ask }));
    // Also while the question is open, so that the offer outlasts a crash.
    if (!done) offer();
    else if (done.droppedFrom) offerToPutBack(chatId, done.droppedFrom, isUndone ? AGAIN : PUT_BACK);
  }
  offer();
}

/** The chats' files still have what an earlier page took out. */
export function offerAgain(): void {
  for (const { chatId, messageId, text } of storedOffers()) offerToPutBack(chatId, messageId, text);
}

/**
 * Shortens the chat for a message that the caller then sends. Until that, a reload or a restart finds its words in the
 * queue.
 */
export async function makeRoomFor(
  replacement: ComposerMessage,
  action: Action,
  chatId: string,
  messageId: string,
): Promise<boolean> {
  let isGone = false;
  replaceBegins(chatId, replacement);
  try {
    isGone = (await shortenChat(action, chatId, messageId)) !== null;
  } finally {
    replaceEnds(chatId, replacement, { isSent: isGone });
    if (isGone) replacements.sendIds.add(replacement.id);
  }
  return isGone;
}
