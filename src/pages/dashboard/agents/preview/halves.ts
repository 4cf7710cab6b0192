/** The column's two halves. The code of each is read at its first use, so whoever never opens one pays nothing for it. */
import { redrawPreview } from "../model/preview/column.ts";

interface HalfCode {
  /** Puts away what belongs to another place than the one on screen, and brings out this one's. */
  followPlace(): void;
  draw(): void;
  forgetPlaces(holds: (placeKey: string) => boolean): void;
}

class LazyHalf<Code extends HalfCode> {
  /** Undefined until it has been used. */
  code: Code | undefined;
  readonly #load: () => Promise<Code>;
  #loading: Promise<Code> | undefined;

  constructor(load: () => Promise<Code>) {
    this.#load = load;
  }

  async use(): Promise<Code> {
    this.#loading ??= this.#load().finally(redrawPreview);
    this.code = await this.#loading;
    this.code.followPlace();
    return this.code;
  }

  /** For news that means nothing to a half that was never used. */
  ifUsed(act: (code: Code) => unknown): void {
    if (this.#loading) void this.use().then(act);
  }
}

export const previewHalf = new LazyHalf(async () => (await import("./tabs/controller.ts")).startPreview());

export const terminalHalf = new LazyHalf(async () =>
  (await import("./terminal/terminal-pane.ts")).startTerminal(),
);
