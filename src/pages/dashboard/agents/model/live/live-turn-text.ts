/** How saved messages take the place of streamed words, so that the reader sees no change. */
import type { StreamedText } from "../../../../../common/contract/records/chat-event.ts";
import { isStep, takeSaved } from "../../../../../common/rules/chats/streamed-text.ts";
import { type LiveTurn, liveTail, REPLY_ARRIVAL, type ShownMessage, STREAM_FADE } from "../work/live-turn.ts";
import { LIVE_THINKING_CHARS, tailOf } from "./live-text-rules.ts";

export function takeIntoStream(live: LiveTurn, message: ShownMessage): void {
  if (isStep(message)) endNote(live, message.id);
  else if (message.role === "assistant" && message.kind === "text") handOverEntrance(live, message);
  const { length } = live.text;
  const isOneNote = live.marks.length === 0;
  takeSaved(live, message);
  const gone = length - live.text.length;
  if (isOneNote && gone > 0) live.revealed = Math.max(0, live.revealed - gone);
}

/** Shows all words that were streamed before the page was loaded. Only what follows appears bit by bit. */
export function catchUp(live: LiveTurn, { text, thinking, marks }: StreamedText): void {
  Object.assign(live, { text, marks, thinking: tailOf(thinking, LIVE_THINKING_CHARS) });
  live.revealed = liveTail(live).trimStart().length;
}

/** Gives the entrance of streamed words to their saved copy, so that these are not animated in again. */
function handOverEntrance(live: LiveTurn, message: ShownMessage): void {
  const cut = live.marks.find(({ id }) => live.arrivals.has(id));
  const arrival = cut ? live.arrivals.get(cut.id) : live.replyArrival;
  if (cut) live.arrivals.delete(cut.id);
  const wasShown =
    arrival && (cut || live.revealed > 0) && live.text.trimStart().startsWith(message.text.trim());
  if (!wasShown) return;
  message[REPLY_ARRIVAL] = arrival;
  if (!cut && live.fade) message[STREAM_FADE] = { shown: live.fade.shown, parts: [...live.fade.parts] };
}

/** A step ends the note before it. What follows is a new note, shown from its first character. */
function endNote(live: LiveTurn, stepId: string): void {
  if (live.replyArrival && liveTail(live).trim()) live.arrivals.set(stepId, live.replyArrival);
  live.replyArrival = undefined;
  live.revealed = 0;
}
