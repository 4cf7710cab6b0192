/** Follows a log of one JSON record a line that another program is writing. */
import { closeSync, openSync, readSync, statSync } from "node:fs";
import { parseJson } from "../../../common/rules/loose-json.ts";

/** A log can grow to hundreds of megabytes, so it is caught up with over several reads. */
const MAX_CHUNK = 4 * 1024 * 1024;
const LINE_FEED = 0x0a;

export class JsonlFollower {
  readonly #file: string;
  readonly #tailBytes: number;
  #offset = 0;
  /** The unfinished last line. It is kept as bytes, because a read may end inside a character. */
  #carry: Buffer[] = [];
  #isStarted = false;
  #isInsideCutLine = false;

  /** With `tailBytes`, the first read starts that far before the end. */
  constructor(file: string, { tailBytes = 0 } = {}) {
    this.#file = file;
    this.#tailBytes = tailBytes;
  }

  reset(): void {
    this.#offset = 0;
    this.#carry = [];
    this.#isStarted = false;
    this.#isInsideCutLine = false;
  }

  /** The records added since the last call, oldest first. Never throws. */
  read(): unknown[] {
    const bytes = this.#nextBytes();
    const end = bytes.lastIndexOf(LINE_FEED) + 1;
    const whole = end > 0 ? Buffer.concat([...this.#carry.splice(0), bytes.subarray(0, end)]) : null;
    if (end < bytes.length) this.#carry.push(Buffer.from(bytes.subarray(end)));
    if (!whole) return [];

    const lines = whole.toString().split("\n");
    if (this.#isInsideCutLine) lines.shift();
    this.#isInsideCutLine = false;
    return lines.map((line) => (line ? parseJson(line) : undefined)).filter((record) => record !== undefined);
  }

  #nextBytes(): Buffer {
    try {
      const { size } = statSync(this.#file);
      // A log that shrank is another log.
      if (size < this.#offset) this.reset();
      if (!this.#isStarted && this.#tailBytes > 0 && size > this.#tailBytes) {
        this.#offset = size - this.#tailBytes;
        this.#isInsideCutLine = true;
      }
      this.#isStarted = true;
      const bytes = readBytes(this.#file, this.#offset, Math.min(size - this.#offset, MAX_CHUNK));
      this.#offset += bytes.length;
      return bytes;
    } catch {
      return Buffer.alloc(0);
    }
  }
}

/** Throws what the disk answers. */
export function readBytes(file: string, position: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  if (length === 0) return bytes;
  const descriptor = openSync(file, "r");
  try {
    return bytes.subarray(0, readSync(descriptor, bytes, 0, length, position));
  } finally {
    closeSync(descriptor);
  }
}
