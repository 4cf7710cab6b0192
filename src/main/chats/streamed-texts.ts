import type { ChatEvent, StreamedText } from "../../common/contract/records/chat-event.ts";
import { nothingStreamed, takeSaved } from "../../common/rules/chats/streamed-text.ts";

/**
 * The unsaved words of every running turn, as a window that has heard all of it shows them. They are made of the same
 * events, so what a window is told between two of them is exactly what it missed.
 */
export function createStreamedTexts() {
  const streams = new Map<string, StreamedText>();

  return {
    /** Nothing while no turn runs. */
    of: (chatId: string): Readonly<StreamedText> | undefined => streams.get(chatId),

    hear(event: ChatEvent): void {
      const { chatId, kind } = event;
      const stream = streams.get(chatId);
      // A turn whose thread was lost begins a second time.
      if (kind === "activity" && event.startedAt) streams.set(chatId, stream ?? nothingStreamed());
      else if (kind === "activity" || kind === "turn-end") streams.delete(chatId);
      else if (kind === "delta" && stream) stream[event.channel] += event.text;
      else if (kind === "message" && stream && event.message) takeSaved(stream, event.message);
    },
  };
}
