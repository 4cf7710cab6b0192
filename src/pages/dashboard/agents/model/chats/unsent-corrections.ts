/** What was typed into sent messages and neither sent nor cancelled, kept where a reload or a restart finds it. */
import { changeStoredFields, readStoredJson } from "../../../../shared/page-store.ts";
import { textsByKey } from "../stored-values.ts";

const CORRECTIONS_KEY = "tamsel_agent_unsent_corrections";

const keyOf = (chatId: string, messageId: string) => `${chatId}:${messageId}`;

export function correctionOf(chatId: string, messageId: string): string | undefined {
  return textsByKey(readStoredJson(CORRECTIONS_KEY))[keyOf(chatId, messageId)];
}

export function keepCorrection(chatId: string, messageId: string, text: string): void {
  changeStoredFields(CORRECTIONS_KEY, (all) => ({ ...all, [keyOf(chatId, messageId)]: text }));
}

/** Without a message's id, all corrections in the chat are forgotten. */
export function forgetCorrections(chatId: string, messageId?: string): void {
  const isGone = (key: string) =>
    messageId ? key === keyOf(chatId, messageId) : key.startsWith(keyOf(chatId, ""));
  changeStoredFields(CORRECTIONS_KEY, (all) =>
    Object.fromEntries(Object.entries(all).filter(([key]) => !isGone(key))),
  );
}
