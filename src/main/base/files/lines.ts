import type { Readable } from "node:stream";

/**
 * Hands over each line of a stream, and an unfinished one at its end. Only a line feed ends a line: `node:readline`
 * also cuts at separators that JSON allows inside a text.
 */
export function eachLine(stream: Readable, take: (line: string) => void): void {
  let begun = "";
  stream.setEncoding("utf8");
  stream.on("data", (chunk: string) => {
    const [first, ...others] = chunk.split("\n");
    begun += first;
    for (const next of others) {
      const line = begun;
      begun = next;
      take(line);
    }
  });
  stream.on("end", () => begun && take(begun));
}

/** For a path that a program printed. It is not trimmed, because a folder's name may end in a blank. */
export function withoutLineEnd(printed: string): string {
  return printed.replace(/\r?\n$/, "");
}
