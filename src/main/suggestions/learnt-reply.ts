/** What is learnt of a reply. It is shown to an agent in other chats too, so it holds plain words and no secret. */

import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { choicesIn } from "../../common/rules/answers/agent-choices.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { cleanSuggestion } from "./suggestion-text.ts";

const ANSWER_CHARS = 600;
/** Of a long answer only so much is looked at. */
const LOOKED_AT_CHARS = 10 * ANSWER_CHARS;

/** A word is what stands between blanks and the marks of a sentence. */
const WORD = /[^\s\p{STerm},:;…"“”„«»()`*、，]+/gu;
/** A word with other characters in it may be a key, a password, an address or the name of a file. */
const PLAIN_WORD = /^(?:[\p{L}\p{M}'’]+|\d{1,3}|[-–—])$/u;
/** A password may be a plain word too. */
const ABOUT_SECRETS = /passw|passphrase|passcode|secret|credential|token|\b(?:pin|keys?)\b/i;

export interface LearntReply {
  /** The end of the answer, with "…" for all that is no plain word. */
  answer: string;
  reply: string;
}

/** Only words that the user wrote count: no suggestion, no pressed choice, and nothing that the app sent for them. */
export function learntReply(answer: string, message: ChatMessage): LearntReply | undefined {
  if (message.role !== "user" || message.origin || message.suggested || message.attachments?.length)
    return undefined;
  const text = message.text.trim();
  const reply = text.includes("\n") ? "" : cleanSuggestion(text);
  const end = answerEnd(answer);
  const isPressed = choicesIn(answer).some(
    ({ title }) => cleanSuggestion(title).toLowerCase() === reply.toLowerCase(),
  );
  if (!reply || !end || isPressed) return undefined;
  const isHarmless = plainWords(reply) === reply && !ABOUT_SECRETS.test(`${end} ${reply}`);
  return isHarmless ? { answer: end, reply } : undefined;
}

export function answerEnd(answer: string): string {
  const end = plainWords(oneLine(answer.slice(-LOOKED_AT_CHARS))).slice(-ANSWER_CHARS);
  // A copy, because it is kept for months, and a slice would keep the whole answer in memory.
  return Buffer.from(end).toString();
}

function plainWords(text: string): string {
  return text.replaceAll(WORD, (word) => (PLAIN_WORD.test(word) ? word : "…")).replaceAll(/…(?:\s*…)+/g, "…");
}
