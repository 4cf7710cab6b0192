import type { TerminalChunk } from "../../common/contract/records/terminals.ts";
import { terminalInputPieces } from "../../common/contract/terminal-input.ts";

export const AGENT_TERMINAL_BUFFER_MAX_BYTES = 2 * 1024 * 1024;

/** The end of a terminal's output, numbered, for a page that attaches later. */
export class Scrollback {
  readonly #chunks: TerminalChunk[] = [];
  #bytes = 0;
  #lastSeq = 0;

  get lastSeq(): number {
    return this.#lastSeq;
  }

  /** A long text is kept in pieces. As one chunk it would go as a whole, and leave nothing to scroll back to. */
  append(text: string): void {
    for (const data of terminalInputPieces(text)) {
      this.#chunks.push({ seq: ++this.#lastSeq, data });
      this.#bytes += Buffer.byteLength(data);
    }
    while (this.#bytes > AGENT_TERMINAL_BUFFER_MAX_BYTES)
      this.#bytes -= Buffer.byteLength(this.#chunks.shift()!.data);
  }

  /** The chunks after the one with that number, as far as they are still kept. */
  after(seq: number): TerminalChunk[] {
    return this.#chunks.slice(Math.max(0, this.#chunks.length - (this.#lastSeq - seq)));
  }
}
