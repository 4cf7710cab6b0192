/** What deleting, retrying and editing have in common: all take messages out of a chat that is at rest. */
import type { Shortened } from "../../../../common/contract/turns.ts";
import { exchangesIn } from "../../../../common/rules/chats/turns.ts";
import { dialog } from "../../../design/dialog.ts";
import { countLabel } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { loadChat } from "../model/chats/chat-loading.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";
import { redraw } from "../model/redraw.ts";
import { replaceBegins, replaceEnds } from "../model/work/chat-work.ts";
import { isAnswering } from "../model/work/send-state.ts";
import type { ComposerMessage } from "../model/work/unsent.ts";

const ACTIONS = {
  delete: { operation: "chatDeleteExchange", failure: "Could not delete that message." },
  retry: { operation: "chatRewind", failure: "Could not retry that answer." },
  edit: { operation: "chatRewind", failure: "Could not edit that message." },
} as const;

type Action = keyof typeof ACTIONS;

/** Returns whether the chat is answering, and then tells the user why they can't do that now. */
export function refuseWhileAnswering(chatId: string, action: Action): boolean {
  if (!isAnswering(chatId)) return false;
  flashNote(`That agent is still answering. Stop it first, then ${action}.`, "error");
  return true;
}

/** Returns what the main process did, or null after a failure, of which the user was told. */
export async function shortenChat(
  action: Action,
  chatId: string,
  messageId: string,
): Promise<Shortened | null> {
  const address = addressOf(chatId);
  if (!address) return null;
  const { operation, failure } = ACTIONS[action];
  const answer = await answerOf(
    window.zpAgent[operation]({ ...address, messageId, isSentAgain: action === "retry" }),
  );
  if (!answer.ok) {
    flashNote(answer.error || failure, "error");
    return null;
  }
  // Read again: the chat in the answer is not cut into pages, and doesn't say that older messages exist.
  await loadChat(chatId, { live: true });
  void refreshChats();
  return answer;
}

/**
 * Shortens the chat for a message that the caller then sends, and asks when more than one exchange would go. Until it is
 * sent, a reload or a restart finds its words in the queue.
 */
export async function makeRoomFor(
  replacement: ComposerMessage,
  action: Action,
  chatId: string,
  messageId: string,
): Promise<boolean> {
  // A turn may have begun while the question was open.
  if (!(await mayTakeOutAfter(chatId, messageId)) || refuseWhileAnswering(chatId, action)) return false;
  let isGone = false;
  replaceBegins(chatId, replacement);
  try {
    isGone = (await shortenChat(action, chatId, messageId)) !== null;
  } finally {
    replaceEnds(chatId, replacement, { isSent: isGone });
  }
  return isGone;
}

/** Reads the chat before asking. The user must see first what they have written there at another computer. */
async function mayTakeOutAfter(chatId: string, messageId: string, agreed = 0): Promise<boolean> {
  await loadChat(chatId, { live: true });
  redraw.now();
  const messages = chatBodyOf(chatId)?.messages ?? [];
  const at = messages.findIndex(({ id }) => id === messageId);
  const later = at < 0 ? 0 : exchangesIn(messages.slice(at + 1));
  if (later <= agreed) return true;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  dialog.open({
    kind: "alert",
    icon: "undo",
    title: `Take ${countLabel(later, "later exchange")} out of this chat?`,
    text: "The chat goes back to your message. Files keep the changes that were made since.",
    buttons: [
      { label: "Take out and send", danger: true, act: () => resolve(true) },
      // Both Return and Escape leave the chat as it is.
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
    onClose: () => resolve(false),
  });
  // Another exchange may have arrived while the question was open.
  return (await promise) && mayTakeOutAfter(chatId, messageId, later);
}
