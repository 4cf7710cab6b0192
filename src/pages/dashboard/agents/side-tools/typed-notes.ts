/** What is being written on a chat's Context page is kept until it is saved or discarded, also when the app ends. */
import { readStored, writeStored } from "../../../shared/page-store.ts";

const KEY_PREFIX = "tamsel_context_notes_typed:";

export function typedNotes(chatId: string): string | null {
  return readStored(KEY_PREFIX + chatId);
}

/** Null when nothing is left to keep. */
export function keepTypedNotes(chatId: string, typed: string | null): void {
  if (typed !== typedNotes(chatId)) writeStored(KEY_PREFIX + chatId, typed);
}
