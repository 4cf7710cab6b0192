/** How saved messages take the place of streamed words, so that the reader sees no change. */
import { afterSavedBlock } from "../../../../../common/rules/chats/streamed-text.ts";
import { type LiveTurn, liveTail, REPLY_ARRIVAL, type ShownMessage, STREAM_FADE } from "../work/live-turn.ts";

export function takeIntoStream(live: LiveTurn, message: ShownMessage): void {
  if (message.role === "assistant" && message.kind === "text") {
    handOverEntrance(live, message);
    removeSavedBlock(live, message.text);
  } else if (message.role === "user" ? message.joined : message.kind !== "meta") {
    cutAtStep(live, message.id);
  }
  if (message.kind === "text" || message.kind === "thinking") live.thinking = "";
}

/** Words that were already on screen are not animated in again when their saved copy replaces them. */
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

/** Blocks may land long after their words, one right after another: each takes out only its own. */
function removeSavedBlock(live: LiveTurn, saved: string): void {
  const rest = afterSavedBlock(live.text, saved);
  const gone = live.text.length - rest.length;
  if (live.marks.length === 0) live.revealed = Math.max(0, live.revealed - gone);
  live.marks = live.marks.map(({ id, at }) => ({ id, at: at - gone })).filter(({ at }) => at > 0);
  live.text = rest;
}

/** A step ends the note before it. What follows is a new one, let out from its first character. */
function cutAtStep(live: LiveTurn, stepId: string): void {
  const endsLine = live.text.slice(live.text.trimEnd().length).includes("\n");
  if (live.text && !endsLine) live.text += "\n\n";
  if (live.replyArrival && liveTail(live).trim()) live.arrivals.set(stepId, live.replyArrival);
  live.replyArrival = undefined;
  live.marks.push({ id: stepId, at: live.text.length });
  live.revealed = 0;
}
