/** The browser holds the page still while it takes a message, so a long one leaves in pieces, with frames between them. */
import { LAST_PIECE, MORE_FOLLOWS } from "../chromium/messages.ts";

const PIECE_CHARS = 128 * 1024;
const PAUSE_MS = 4;

/** Messages keep their order. A short one leaves at once, unless a long one is still on its way. */
export function sendInPieces(host: (text: string) => void): (text: string) => void {
  const waiting: string[] = [];
  window.addEventListener("pagehide", () => {
    for (const text of waiting.splice(0)) host(LAST_PIECE + text);
  });

  function sendWaiting(): void {
    for (let text = waiting.shift(); text !== undefined; text = waiting.shift()) {
      if (text.length > PIECE_CHARS) {
        // The two halves of a letter stay together.
        const end = PIECE_CHARS - (text.codePointAt(PIECE_CHARS - 1)! > 0xffff ? 1 : 0);
        waiting.unshift(text.slice(end));
        host(MORE_FOLLOWS + text.slice(0, end));
        setTimeout(sendWaiting, PAUSE_MS);
        return;
      }
      host(LAST_PIECE + text);
    }
  }

  return (text) => {
    if (waiting.push(text) === 1) sendWaiting();
  };
}
