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
