/** Which of the user's messages show how they reply to an answer. */

import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { parseChoices } from "../../common/rules/answers/agent-choices.ts";
import { type Fields, fieldsOf, listOf, numberOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { chatsDir, readStoredChat } from "../chats/index.ts";
import { cleanSuggestion } from "./suggestion-text.ts";

const ANSWER_CHARS = 600;
/** Of a long answer only so much is looked at. */
const LOOKED_AT_CHARS = 10 * ANSWER_CHARS;

export interface ReplyPair {
  /** The user's message. */
  id: string;
  /** The end of the answer. */
  answer: string;
  reply: string;
  repo: string;
  at: number;
}

/** Only words that the user wrote count: no suggestion, no pressed choice, and nothing that the app sent for them. */
export function pairOf(answer: string, message: Fields, repo: string): ReplyPair | undefined {
  if (message.origin || message.suggested || listOf(message.attachments).length > 0) return undefined;
  const text = textOf(message.text).trim();
  const reply = message.kind === "text" && !text.includes("\n") && cleanSuggestion(text);
  if (!reply || !answer || isOfferedIn(answer, reply)) return undefined;
  return { id: textOf(message.id), answer: answerEnd(answer), reply, repo, at: numberOf(message.at) };
}

export function answerEnd(answer: string): string {
  return oneLine(answer.slice(-LOOKED_AT_CHARS)).slice(-ANSWER_CHARS);
}

/** One file at a time. A chat that can't be read is passed over. */
export async function savedPairs(repoPath: string): Promise<ReplyPair[]> {
  const folder = chatsDir(repoPath);
  const pairs: ReplyPair[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isFile() || !entry.name.endsWith(".json") || entry.name.startsWith("index")) continue;
    const chat = fieldsOf((await readStoredChat(join(folder, entry.name))).stored);
    let answer = "";
    for (const message of recordsOf(chat.messages)) {
      if (message.role === "assistant" && message.kind === "text")
        answer = textOf(message.text).trim() || answer;
      if (message.role !== "user") continue;
      const pair = pairOf(answer, message, repoPath);
      if (pair) pairs.push(pair);
      answer = "";
    }
  }
  return pairs;
}

function isOfferedIn(answer: string, reply: string): boolean {
  return [...answer.matchAll(/^\s*```\s*choices[^\n]*\n([\s\S]*?)(?:```|(?![\s\S]))/gim)]
    .flatMap(([, body]) => parseChoices(body!) ?? [])
    .some(({ title }) => cleanSuggestion(title).toLowerCase() === reply.toLowerCase());
}
