/** One call of a tool, and what all handlers do with it: reading its arguments, and finding what they name. */
import { type Fields, listOf, textOf } from "../../../../common/rules/loose-json.ts";
import { findChat, type Match, type Named } from "../../../../common/rules/voice/find-named.ts";
import type { VoiceHost } from "../../agents/voice/index.ts";
import type { TalkContext } from "../talk-tools.ts";
import type { Confirmations } from "./confirmations.ts";

export interface ToolCall {
  host: VoiceHost;
  talk: TalkContext;
  confirmations: Confirmations;
  /** The arguments as the model wrote them. */
  args: Fields;
  /** One argument as a trimmed text, or "" if it was left out. */
  text(name: string): string;
}

/** Returns a record, which the model gets as JSON. */
export type Tool = (call: ToolCall) => object | Promise<object>;

export function refuse(error: string, more: object = {}) {
  return { ok: false, error, ...more } as const;
}

export function numberIn(args: Fields, name: string): number | undefined {
  const text = textOf(args[name]).trim();
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

export function namesIn(args: Fields, name: string): string[] {
  return listOf(args[name])
    .map((entry) => textOf(entry).trim())
    .filter(Boolean);
}

/** Finds an entry by its name. `noun` says what it is, for the error when nothing is found. */
export function findIn<T extends Named>(entries: readonly T[], words: string, noun: string): Match<T> {
  const found = findChat(entries, words);
  // Only the first "chat" is replaced: a later one may be among the user's own words.
  return found.ok ? found : { ...found, error: found.error.replace("chat", noun) };
}

export function chatNamed({ host }: ToolCall, words: string) {
  return findChat(host.listChats(), words);
}

/** The named chat, or the one on screen if none is named. */
export function chatOrScreen(call: ToolCall): Match<{ id: string; name: string }> {
  const words = call.text("chat");
  if (words) return chatNamed(call, words);
  const id = call.host.screenChatId();
  if (id) return { ok: true, chat: { id, name: call.host.chatName(id) || "Untitled" } };
  return { ok: false, error: "No chat is on screen. Ask which chat.", matches: [] };
}

export function cut(text: string, most: number): string {
  return text.length > most ? `${text.slice(0, most)}...` : text;
}

export function withoutId<T extends { id: string }>({ id: _, ...rest }: T): Omit<T, "id"> {
  return rest;
}

export const errorOf = (answer: { ok: boolean; error?: string }, otherwise: string) =>
  refuse(answer.error || otherwise);

export const argsText =
  (args: Fields) =>
  (name: string): string =>
    textOf(args[name]).trim();
