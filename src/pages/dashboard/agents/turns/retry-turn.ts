import type { ChatMessage, UserMessage } from "../../../../common/contract/records/chat-message.ts";
import { wordsForAgent } from "../../../../common/rules/answers/quick-replies.ts";
import { REDACTED_MARK } from "../../../../common/rules/chats/redacted-mark.ts";
import { isOwnWords, isReport } from "../../../../common/rules/chats/turns.ts";
import { paragraphs } from "../../../../common/rules/paragraphs.ts";
import { activeSpace, chatBodyOf } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";
import { fileLines, plainMessage } from "../model/sending/composer-message.ts";
import { runTurns } from "../model/sending/run-turns.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { state } from "../model/state.ts";
import type { ComposerMessage } from "../model/work/unsent.ts";
import { makeRoomFor, refuseWhileAnswering } from "./shorten-chat.ts";

const NOTHING_TO_SEND = "There is nothing in this turn to send again.";
const SECRET_MASKED =
  "A secret in this message was masked, so it cannot be sent again. Type it in the box below instead.";

/**
 * Takes the chat back to before a turn's question, and asks it again under the composer's settings as they
 * are now. Messages that the user added while the agent worked are taken out too, so they are sent along.
 */
export async function retryTurn(user: UserMessage, chat: { id: string }): Promise<void> {
  const space = activeSpace();
  if (!space || chat.id !== state.activeChatId || refuseWhileAnswering(chat.id, "retry")) return;
  const held = chatBodyOf(chat.id)?.messages ?? [];
  const asked = held.findIndex(({ id }) => id === user.id);
  const added = (asked < 0 ? [] : held.slice(asked + 1)).flatMap((message) =>
    message.role === "user" && isOwnWords(message) ? message : [],
  );
  // Made before anything is awaited, since the composer may show another chat afterwards.
  const message = askAgain([user, ...added], held);
  // The app's own report must never go out as the user's words.
  if (isReport(user) || !message.body) return flashNote(NOTHING_TO_SEND, "error");
  if (refuseMasked(message.text)) return;

  if (await makeRoomFor(message, "retry", chat.id, user.id)) await runTurns(space, chat, message);
}

/** Returns whether a secret in the text was masked, and then tells the user. */
export function refuseMasked(text: string): boolean {
  const isMasked = text.includes(REDACTED_MARK);
  if (isMasked) flashNote(SECRET_MASKED, "error");
  return isMasked;
}

/** Joins several messages of a chat, each with its own files, into one. */
export function askAgain(asked: readonly UserMessage[], chat: readonly ChatMessage[]): ComposerMessage {
  const parts = asked.map((message) => {
    const { text, attachments = [] } = message;
    return { text: text.trim(), attachments, body: wordsForAgent(message, chat).trim() };
  });
  return {
    ...plainMessage(paragraphs(...parts.map(({ text }) => text)), composerSettings()),
    body: paragraphs(...parts.flatMap(({ attachments, body }) => [fileLines(attachments), body])),
    attachments: parts.flatMap(({ attachments }) => attachments),
  };
}
