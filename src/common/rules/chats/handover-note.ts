/** The most that a fresh thread is handed of the messages themselves. */
export const HANDOVER_CHARS = 24_000;
/** Who the note is by when the user wrote it. Otherwise that is a model's choice id. */
export const BY_USER = "user";

interface Notes {
  contextNote: string;
  contextNoteThrough: number;
  compactSummary: string;
  compactedAt: number;
}

/** The note that a fresh thread starts from, and the index of the first message that it doesn't cover. */
export function handoverNote(chat: Notes): { text: string; through: number } {
  return chat.contextNote.trim()
    ? { text: chat.contextNote.trim(), through: chat.contextNoteThrough }
    : { text: chat.compactSummary.trim(), through: chat.compactedAt };
}

/** Null without a note. One that covers more messages than the chat has would tell of some that are gone. */
export function noteOf(
  chat: Notes & { messages: readonly unknown[] },
): { text: string; through: number } | null {
  const note = handoverNote(chat);
  const through = Math.max(0, Math.floor(note.through) || 0);
  return note.text && through <= chat.messages.length ? { text: note.text, through } : null;
}
