/** Both ends of a local socket send one line of JSON, and read one. */
import type { Socket } from "node:net";

export type SocketLine =
  /** "ended" is what had come when the other end stopped sending, without a line break. */
  | { state: "line" | "ended"; text: string }
  | { state: "too-large" }
  | { state: "broken"; error: NodeJS.ErrnoException };

/** Whatever follows the first outcome is read and dropped, so that the other end can finish writing. */
export function readLine(socket: Socket, maxChars: number): Promise<SocketLine> {
  return new Promise((resolve) => {
    let text = "";
    socket.setEncoding("utf8").on("data", function take(piece: string) {
      const lineEnd = piece.indexOf("\n");
      text += lineEnd < 0 ? piece : piece.slice(0, lineEnd);
      if (lineEnd < 0 && text.length <= maxChars) return;
      socket.off("data", take);
      resolve(text.length > maxChars ? { state: "too-large" } : { state: "line", text });
    });
    socket.on("end", () => resolve({ state: "ended", text }));
    socket.on("error", (error) => resolve({ state: "broken", error }));
    socket.on("close", () => resolve({ state: "broken", error: new Error("The connection was closed.") }));
  });
}
