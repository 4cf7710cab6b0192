/**
 * A terminal's output on its way to the page. A program can print far faster than a page draws, so the page tells how
 * far it has got, and the program waits while the page is behind. A page that has stopped drawing, as in a hidden or
 * closed window, holds nobody up: the output then only goes to the scrollback, from which the page catches up.
 */

import type { TerminalChunk } from "../../common/contract/records/terminals.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { Scrollback } from "./scrollback.ts";

/** Output that follows other output within this time travels together. */
const GATHER_MS = 5;
/** A click or a key waits behind this much, and it is still drawn after Ctrl+C has stopped a flood. */
export const MOST_UNDRAWN_CHARS = 64 * 1024;
export const STALL_MS = 1000;

export interface FeedParts {
  clock: Clock;
  push(chunk: TerminalChunk): void;
  /** Makes the program wait, or lets it go on. */
  hold(isHeld: boolean): void;
}

export class OutputFeed {
  readonly #parts: FeedParts;
  readonly #scrollback = new Scrollback();
  #gathered = "";
  #cancelGathering: CancelTimer | null = null;
  #sentSeq = 0;
  readonly #undrawn: TerminalChunk[] = [];
  #undrawnChars = 0;
  /** Set while the program is held. */
  #cancelStall: CancelTimer | null = null;
  #isStalled = false;

  constructor(parts: FeedParts) {
    this.#parts = parts;
  }

  write(text: string): void {
    this.#gathered += text;
    if (!this.#cancelGathering) this.#flush();
  }

  /** The page draws what this answers, and is pushed what comes after. */
  attach(): TerminalChunk[] {
    this.#sentSeq = this.#scrollback.lastSeq;
    this.noteDrawn(this.#sentSeq);
    return this.#scrollback.after(0);
  }

  noteDrawn(seq: number): void {
    while (this.#undrawn[0] && this.#undrawn[0].seq <= seq)
      this.#undrawnChars -= this.#undrawn.shift()!.data.length;
    if (this.#undrawn.length === 0) this.#isStalled = false;
    if (!this.#isBehind()) this.#release();
    this.#send();
  }

  /** Nothing is written after this, and no timer is left. */
  end(lastWords = ""): void {
    this.#cancelGathering?.();
    this.#scrollback.append(this.#gathered + lastWords);
    this.#gathered = "";
    this.#send();
    this.#release();
  }

  #flush(): void {
    this.#cancelGathering = null;
    if (!this.#gathered) return;
    this.#scrollback.append(this.#gathered);
    this.#gathered = "";
    this.#send();
    this.#cancelGathering = this.#parts.clock.after(GATHER_MS, () => this.#flush());
    if (!this.#isStalled && !this.#cancelStall && this.#isBehind()) this.#hold();
  }

  #send(): void {
    if (this.#isStalled) return;
    for (const chunk of this.#scrollback.after(this.#sentSeq)) {
      this.#undrawn.push(chunk);
      this.#undrawnChars += chunk.data.length;
      this.#parts.push(chunk);
    }
    this.#sentSeq = this.#scrollback.lastSeq;
  }

  #isBehind(): boolean {
    return this.#undrawnChars > MOST_UNDRAWN_CHARS;
  }

  #hold(): void {
    this.#parts.hold(true);
    this.#cancelStall = this.#parts.clock.after(STALL_MS, () => {
      this.#isStalled = true;
      this.#release();
    });
  }

  #release(): void {
    if (!this.#cancelStall) return;
    this.#cancelStall();
    this.#cancelStall = null;
    this.#parts.hold(false);
  }
}
