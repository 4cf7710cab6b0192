import type { Attachment } from "../../../../common/contract/records/chat-message.ts";
import { REDACTED_MARK } from "../../../../common/rules/chats/redacted-mark.ts";
import { isReport, type Turn } from "../../../../common/rules/chats/turns.ts";
import { activeSpace } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";
import { paragraphs, plainMessage } from "../model/sending/composer-message.ts";
import { runTurns } from "../model/sending/run-turns.ts";
import type { ComposerMessage } from "../model/sending/unsent.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { state } from "../model/state.ts";
import { makeRoomFor, refuseWhileAnswering } from "./shorten-chat.ts";

const NOTHING_TO_SEND = "There is nothing in this turn to send again.";
const SECRET_MASKED =
  "A secret in this message was masked, so it cannot be sent again. Type it in the box below instead.";

/** Takes the chat back to before a turn's question, and asks it again under the composer's settings as they are now. */
export async function retryTurn({ user }: Pick<Turn, "user">, chat: { id: string }): Promise<void> {
  const space = activeSpace();
  if (!user || !space || chat.id !== state.activeChatId || refuseWhileAnswering(chat.id, "retry")) return;
  const { text, attachments = [] } = user;
  // The app's own report must never go out as the user's words.
  if (isReport(user) || (!text.trim() && !attachments.length)) return flashNote(NOTHING_TO_SEND, "error");
  if (refuseMasked(text)) return;

  // Before the wait, after which the composer may show another chat.
  const message = askAgain(text, attachments);
  if (await makeRoomFor(message, "retry", chat.id, user.id)) await runTurns(space, chat, message);
}

/** Returns whether a secret in the text was masked, and then tells the user. */
export function refuseMasked(text: string): boolean {
  const isMasked = text.includes(REDACTED_MARK);
  if (isMasked) flashNote(SECRET_MASKED, "error");
  return isMasked;
}

export function askAgain(text: string, attachments: readonly Attachment[] = []): ComposerMessage {
  return {
    ...plainMessage(text, composerSettings()),
    body: paragraphs(attachments.map(({ path }) => path).join("\n"), text),
    attachments: [...attachments],
  };
}
