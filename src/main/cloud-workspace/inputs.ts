import type { Readable } from "node:stream";
import { type Fields, isFields, parseJson } from "../../common/rules/loose-json.ts";

/** The exit code of a runner that was stopped. */
export const STOPPED_CODE = 143;

/** The stream's text, or null once it is too long. It stays open, so that a refusal can be answered. */
export function readAtMost(stream: Readable, maxBytes: number): Promise<string | null> {
  return new Promise((resolve, reject) => {
    const pieces: Buffer[] = [];
    let size = 0;
    stream.on("data", (piece: Buffer) => {
      size += piece.length;
      if (size > maxBytes) resolve(null);
      else pieces.push(piece);
    });
    stream.on("end", () => resolve(Buffer.concat(pieces).toString())).on("error", reject);
  });
}

/** A runner's first line of input. A runner that gets none that it can use exits. */
export function readOrder(maxChars: number): Promise<Fields> {
  return new Promise((resolve) => {
    let text = "";
    process.stdin.setEncoding("utf8").on("data", (piece: string) => {
      if (text.includes("\n")) return;
      text += piece;
      const [line = "", rest] = text.split("\n");
      if (line.length > maxChars) process.exit(1);
      if (rest === undefined) return;
      const order = parseJson(line);
      if (isFields(order)) resolve(order);
      else process.exit(1);
    });
  });
}
