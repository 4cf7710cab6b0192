/** What was typed into sent messages and neither sent nor cancelled, kept where a reload or a restart finds it. */
import { readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import { ownState } from "../own-state.ts";
import { textsByKey } from "../stored-values.ts";

const CORRECTIONS_KEY = "tamsel_agent_unsent_corrections";

/** By message. Read once: a full store takes no more words, and they must outlast a redraw all the same. */
const corrections = ownState(() => ({ byMessage: null as Map<string, string> | null }));

const keyOf = (chatId: string, messageId: string) => `${chatId}:${messageId}`;

export function correctionOf(chatId: string, messageId: string): string | undefined {
  return all().get(keyOf(chatId, messageId));
}

export function keepCorrection(chatId: string, messageId: string, text: string): void {
  all().set(keyOf(chatId, messageId), text);
  store();
}

/** All of the chat's without a message's id. */
export function forgetCorrections(chatId: string, messageId?: string): void {
  const gone = [...all().keys()].filter((key) =>
    messageId ? key === keyOf(chatId, messageId) : key.startsWith(keyOf(chatId, "")),
  );
  if (gone.length === 0) return;
  for (const key of gone) all().delete(key);
  store();
}

function all(): Map<string, string> {
  corrections.byMessage ??= new Map(Object.entries(textsByKey(readStoredJson(CORRECTIONS_KEY))));
  return corrections.byMessage;
}

function store(): void {
  const texts = Object.fromEntries(all());
  writeStored(CORRECTIONS_KEY, all().size > 0 ? JSON.stringify(texts) : null);
}
