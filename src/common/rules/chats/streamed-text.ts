import type { StreamedText } from "../../contract/records/chat-event.ts";
import type { ChatMessage } from "../../contract/records/chat-message.ts";

export const nothingStreamed = (): StreamedText => ({ text: "", thinking: "", marks: [] });

/** Updates the stream for a saved message: a text takes its own words out, and a step cuts the words here. */
export function takeSaved(stream: StreamedText, message: ChatMessage): void {
  if (message.role === "assistant" && message.kind === "text") removeBlock(stream, message.text);
  else if (isStep(message)) cut(stream, message.id);
  if (message.kind === "text" || message.kind === "thinking") stream.thinking = "";
}

/** Whether the message ends the note before it. */
export function isStep(message: ChatMessage): boolean {
  if (message.role === "user") return message.joined === true;
  return message.kind !== "text" && message.kind !== "meta";
}

/**
 * The streamed words that a saved block does not cover. Empty when they don't begin with the block, since
 * then none of them can be trusted.
 */
export function afterSavedBlock(liveText: string, savedText: string): string {
  const saved = savedText.trim();
  const words = liveText.trimStart();
  return saved && words.startsWith(saved) ? words.slice(saved.length).trimStart() : "";
}

/** Blocks may land long after their words, one right after another: each takes out only its own. */
function removeBlock(stream: StreamedText, saved: string): void {
  const rest = afterSavedBlock(stream.text, saved);
  const gone = stream.text.length - rest.length;
  stream.marks = stream.marks.map(({ id, at }) => ({ id, at: at - gone })).filter(({ at }) => at > 0);
  stream.text = rest;
}

function cut(stream: StreamedText, stepId: string): void {
  const endsLine = stream.text.slice(stream.text.trimEnd().length).includes("\n");
  if (stream.text && !endsLine) stream.text += "\n\n";
  stream.marks.push({ id: stepId, at: stream.text.length });
}
