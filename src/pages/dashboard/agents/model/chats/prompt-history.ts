/**
 * The words that were sent in each chat, for the Up key. A message that holds a secret is left out: masked, it could
 * be recalled and sent as something that the user never wrote.
 */
import { listOf, recordsOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { readStoredJson, writeStoredJson } from "../../../../shared/page-store.ts";

/** Pairs of a chat's id and its texts, the chat used longest ago first. */
const PROMPT_HISTORY_KEY = "tamsel_agent_prompt_history_by_chat";
/** The files of the long pastes in those texts, the newest last. Without them a recalled paste is only its token. */
const PROMPT_PASTES_KEY = "tamsel-prompt-pastes";
const MAX_PASTES = 200;
const MAX_TEXTS = 50;
const MAX_CHATS = 200;
/** The store holds a few million characters in all, and drafts and queues must still find room in it. */
const MAX_STORED_CHARS = 1_000_000;

interface PromptPaste {
  chatId: string;
  text: string;
  token: string;
  path: string;
}

/** Oldest first. */
export function readPromptHistory(chatId: string): string[] {
  return readHistories().get(chatId) ?? [];
}

/** The files of the pastes whose tokens stand in a recalled text. */
export function pastesOfPrompt(chatId: string, text: string): PromptPaste[] {
  const own = readPastes().filter((paste) => paste.chatId === chatId && paste.text === text);
  // The same words may have been sent with another paste of the same length.
  return own.filter(({ token }, at) => own.findLastIndex((later) => later.token === token) === at);
}

export async function rememberPrompt(
  chatId: string,
  typed: string,
  pastes: readonly { token: string; path: string }[] = [],
): Promise<void> {
  const text = typed.trim();
  if (!chatId || !text || text.length > MAX_STORED_CHARS / 10) return;
  const secret = await answerOf(window.zpAgent.envTextsWithSecrets([text]));
  if (!secret.ok || secret.texts.length > 0) return;
  const histories = readHistories();
  const texts = histories.get(chatId) ?? [];
  histories.delete(chatId);
  histories.set(chatId, (texts.at(-1) === text ? texts : [...texts, text]).slice(-MAX_TEXTS));
  writeHistories(histories);
  const inText = pastes.filter(({ token, path }) => token && path && text.includes(token));
  if (inText.length > 0)
    writePastes([...readPastes(), ...inText.map(({ token, path }) => ({ chatId, text, token, path }))]);
}

export function forgetPromptHistory(chatId: string): void {
  const pastes = readPastes();
  if (pastes.some((paste) => paste.chatId === chatId))
    writePastes(pastes.filter((paste) => paste.chatId !== chatId));
  const histories = readHistories();
  if (histories.delete(chatId)) writeHistories(histories);
}

/** Drops the texts that hold a secret. The user may have sent a value before making it a secret. */
export async function forgetPromptsWithSecrets(): Promise<void> {
  const secret = await answerOf(window.zpAgent.envTextsWithSecrets([...readHistories().values()].flat()));
  if (!secret.ok || secret.texts.length === 0) return;
  const histories = readHistories();
  for (const [chatId, texts] of histories)
    histories.set(
      chatId,
      texts.filter((text) => !secret.texts.includes(text)),
    );
  writeHistories(histories);
}

function readPastes(): PromptPaste[] {
  return recordsOf(readStoredJson(PROMPT_PASTES_KEY)).map(({ chatId, text, token, path }) => ({
    chatId: textOf(chatId),
    text: textOf(text),
    token: textOf(token),
    path: textOf(path),
  }));
}

function writePastes(pastes: PromptPaste[]): void {
  writeStoredJson(PROMPT_PASTES_KEY, pastes.slice(-MAX_PASTES));
}

function readHistories(): Map<string, string[]> {
  const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
  const pairs = listOf(readStoredJson(PROMPT_HISTORY_KEY)).map(listOf);
  return new Map(
    pairs.flatMap(([chatId, texts]) => (isText(chatId) ? [[chatId, listOf(texts).filter(isText)]] : [])),
  );
}

function writeHistories(histories: Map<string, string[]>): void {
  const pairs = [...histories].slice(-MAX_CHATS);
  let size = pairs.flatMap(([, texts]) => texts).reduce((sum, text) => sum + text.length, 0);
  for (const [, texts] of pairs)
    while (size > MAX_STORED_CHARS && texts.length > 0) size -= texts.shift()!.length;
  writeStoredJson(PROMPT_HISTORY_KEY, pairs);
}
