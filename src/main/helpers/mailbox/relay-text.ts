/** What the main agent is asked, in words that leave it nothing to decide. */
import type { ClaimedNote } from "./mailbox-store.ts";

/** Wraps a note in the words by which, and by no others, the app knows it again. */
export function envelope({ id, text }: Pick<ClaimedNote, "id" | "text">): string {
  return `[Tamsel message ${id}]\n${text}`;
}

export function relayText(note: ClaimedNote, isRunning: boolean): string {
  const { taskId, name, cli } = note;
  const text = `The user sent a message to existing helper ${JSON.stringify(taskId)} (${name}). Pass it to that exact helper using your messaging tool. Do not do the work yourself or spawn a replacement. Use the following string exactly as the message argument (decode the JSON string). Message: ${JSON.stringify(envelope(note))}
If the helper cannot be reached, say so. Do not retry a successful tool call. Let the helper answer in its existing conversation.`;
  const isAsleep = cli === "codex" && !isRunning;
  return isAsleep
    ? `${text}\nThe helper has finished its work, so use followup_task, which starts a new turn for it. send_message would not wake it.`
    : text;
}
