/** The user's own notes beside a chat. Its agent is told them whenever its thread has not heard this version. */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { NOTES_STORE_MAX_CHARS } from "../../common/rules/chats/notes-limit.ts";
import { numberOf } from "../../common/rules/loose-json.ts";

export const AGENT_MAX_CHARS = 8000;

export function cleanNotes(text: string): string {
  return text.replaceAll(/\r\n?/g, "\n").slice(0, NOTES_STORE_MAX_CHARS);
}

/** The stamp of changed notes. The higher one is the newer, so it grows even when the clock was set back. */
export const nextNotesStamp = ({ notesAt }: Pick<ChatRecord, "notesAt">, now: number): number =>
  Math.max(now, numberOf(notesAt) + 1);

/** What a message tells of the notes, and the `stamp` of the notes that its thread then knows. */
export function notesTurn({ notes = "", notesAt = 0 }: ChatRecord, told = 0) {
  if (!notesAt || notesAt === told) return { text: "", stamp: told, sent: false };
  const body = notes.trim();
  if (!body) {
    const cleared =
      "[Tamsel: the user cleared the notes for this chat. Do not work from the earlier notes any more.]";
    return { text: told ? `${cleared}\n\n` : "", stamp: notesAt, sent: false };
  }

  const lead = told
    ? "The user edited their notes for this chat. These replace the earlier notes."
    : "The user keeps notes for this chat in Tamsel's Notes panel.";
  const lines = [
    `${lead} They are not part of this message. When the user says "my notes" or "the notes", they mean these. Only the user edits them.`,
    "",
    "=== NOTES FOR THIS CHAT ===",
    body.slice(0, AGENT_MAX_CHARS),
    ...(body.length > AGENT_MAX_CHARS ? ["[Notes cut at 8,000 characters.]"] : []),
    "=== END OF NOTES ===",
  ];
  return { text: `${lines.join("\n")}\n\n`, stamp: notesAt, sent: true };
}
