/** The server's end of a WebSocket, as far as short texts need it: Node has only the other end. */
import { createHash } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";

const PROTOCOL = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";

/** Accepts a WebSocket. Returns the function that sends a record over it. */
export function acceptSocket(
  { headers }: IncomingMessage,
  socket: Duplex,
  hear: (message: string) => void,
): (record: object) => void {
  const accepted = createHash("sha1")
    .update(headers["sec-websocket-key"] + PROTOCOL)
    .digest("base64");
  socket.write(
    `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accepted}\r\n\r\n`,
  );
  let begun = Buffer.alloc(0);
  socket.on("error", () => {});
  socket.on("data", (chunk: Buffer) => {
    begun = Buffer.concat([begun, chunk]);
    for (let frame = firstFrame(begun); frame; frame = firstFrame(begun)) {
      begun = begun.subarray(frame.length);
      if (frame.isClose) return void socket.end();
      hear(frame.text);
    }
  });
  return (record) => {
    const content = Buffer.from(JSON.stringify(record));
    const head = Buffer.from([0x81, Math.min(content.length, 126)]);
    const length = Buffer.alloc(content.length < 126 ? 0 : 2);
    if (length.length > 0) length.writeUInt16BE(content.length);
    socket.write(Buffer.concat([head, length, content]));
  };
}

/** Reads the first frame, once it is whole. What a client sends is masked. */
function firstFrame(bytes: Buffer): { text: string; length: number; isClose: boolean } | null {
  if (bytes.length < 2) return null;
  const short = bytes[1]! & 0x7f;
  const start = short === 126 ? 4 : 2;
  if (bytes.length < start + 4) return null;
  const size = short === 126 ? bytes.readUInt16BE(2) : short;
  const length = start + 4 + size;
  if (bytes.length < length) return null;
  const mask = bytes.subarray(start, start + 4);
  const content = bytes.subarray(start + 4, length).map((byte, at) => byte ^ mask[at % 4]!);
  return { text: Buffer.from(content).toString(), length, isClose: (bytes[0]! & 0x0f) === 8 };
}
