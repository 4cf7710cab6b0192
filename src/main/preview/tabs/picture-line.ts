/**
 * The newest picture for the element that shows a web page. The element asks for one after the other, and so skips those
 * that it has no time to draw.
 */
import type { ProvidedBytes } from "../../../platform/desktop.ts";
import type { ViewFrame } from "../../../platform/web-view.ts";

export class PictureLine {
  #newest: ViewFrame | null = null;
  #number = 0;
  #answer: ((picture: ProvidedBytes | null) => void) | null = null;

  put(frame: ViewFrame): void {
    this.#newest = frame;
    this.#number++;
    this.#answer?.(this.#picture());
    this.#answer = null;
  }

  /** Called when the element shows another page from now on, or none. */
  clear(): void {
    this.#newest = null;
  }

  /** The newest picture, once there is one with a higher number. A new request ends the one that waits. */
  next(after: number): Promise<ProvidedBytes | null> {
    this.#answer?.(null);
    this.#answer = null;
    if (this.#newest && this.#number > after) return Promise.resolve(this.#picture());
    return new Promise((resolve) => {
      this.#answer = resolve;
    });
  }

  #picture(): ProvidedBytes {
    const { picture, width, isAwaited = false } = this.#newest!;
    const facts = { number: String(this.#number), width: String(width), awaited: String(isAwaited) };
    return { bytes: picture, facts };
  }
}
