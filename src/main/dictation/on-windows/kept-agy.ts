import { messageOf } from "../../base/page-registry.ts";
import { attempt } from "../../base/thrown.ts";
import type { AgySpeech } from "../agy/agy-speech.ts";

export interface KeptAgyParts {
  /** An engine that is not open yet. Throws a sentence for the user. */
  createSpeech(): AgySpeech;
  /** The words that agy has heard so far. */
  heard(words: string): void;
  /** agy failed while a dictation needed it. */
  failed(why: string): void;
  /** Whether agy is ready may have changed. */
  changed(): void;
}

/** The one agy that all dictations share. It starts before it is needed, and anew after it has failed. */
export class KeptAgy {
  readonly #parts: KeptAgyParts;
  #engine: AgySpeech | null = null;
  #opening: Promise<AgySpeech> | null = null;
  /** The engine that was told to record, until it has given its words. */
  #listening: AgySpeech | null = null;
  #closing: Promise<unknown> = Promise.resolve();

  constructor(parts: KeptAgyParts) {
    this.#parts = parts;
  }

  isReady(): boolean {
    return this.#engine !== null && this.#opening === null;
  }

  /** One start at a time, which all who need agy share. */
  async open(): Promise<AgySpeech> {
    if (this.#opening) return this.#opening;
    if (this.#engine) return this.#engine;
    const speech = this.#parts.createSpeech();
    this.#engine = speech;
    speech.onPartial((words) => {
      if (this.#engine === speech) this.#parts.heard(words);
    });
    speech.onFailed(({ message }) => this.#fail(speech, message));
    const opened = speech.open().then(
      () => speech,
      (failure) => {
        this.#release(speech);
        throw failure;
      },
    );
    this.#opening = opened;
    try {
      return await opened;
    } finally {
      if (this.#opening === opened) this.#opening = null;
      this.#parts.changed();
    }
  }

  async record(speech: AgySpeech): Promise<void> {
    this.#listening = speech;
    await speech.start().catch((failure) => {
      this.#release(speech);
      throw failure;
    });
  }

  /** An engine that takes no more sound has failed, and says so itself. */
  append(pcm: Buffer): void {
    attempt(() => this.#listening?.append(pcm));
  }

  isListening(): boolean {
    return this.#listening !== null;
  }

  /** Ends the recording. Null when agy has failed or was told to forget it. */
  async finish(): Promise<string | null> {
    const speech = this.#listening;
    if (!speech) return null;
    try {
      const words = await speech.finish();
      if (this.#listening !== speech) return null;
      this.#listening = null;
      return words.trim();
    } catch (failure) {
      if (this.#listening === speech) this.#fail(speech, messageOf(failure));
      return null;
    }
  }

  /** Drops the recording. agy stays open. */
  async forget(): Promise<void> {
    const speech = this.#listening;
    this.#listening = null;
    await speech?.cancel().catch(() => this.#release(speech));
  }

  /** agy is started again when it is next needed. */
  close(): void {
    if (this.#engine) this.#release(this.#engine);
  }

  /** Resolves when the last agy has ended. */
  async closed(): Promise<void> {
    await this.#closing;
  }

  /**
   * Between dictations, and once agy has given its words, a failure is no matter: the next press starts agy again, and
   * says what goes wrong then.
   */
  #fail(speech: AgySpeech, why: string): void {
    if (this.#engine !== speech) return;
    const isNeeded = this.#listening === speech;
    this.#release(speech);
    if (isNeeded) this.#parts.failed(why);
  }

  #release(speech: AgySpeech): void {
    // The engine is forgotten first, so that its closing doesn't count as a failure.
    if (this.#engine === speech) {
      this.#engine = null;
      this.#opening = null;
    }
    if (this.#listening === speech) this.#listening = null;
    this.#closing = speech.close();
  }
}
