/**
 * One dictation after another on Windows: the window in front is remembered, agy hears the microphone, and its words are
 * pasted there. Each step can be overtaken by a cancel, a failure or the next dictation, and then changes nothing more.
 */

import type { WindowsDictationKey, WindowsDictationStatus } from "../../../common/contract/dictation.ts";
import type { Listen } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { type Clock, sleep } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Log } from "../../base/reporting.ts";
import { attempt } from "../../base/thrown.ts";
import { followGestures, type Gestures } from "./gestures.ts";
import { KeptAgy, type KeptAgyParts } from "./kept-agy.ts";
import { normalizeKey } from "./powershell/dictation-key.ts";
import type { KeyWatcher } from "./powershell/key-watcher.ts";
import type { PasteOptions, Paster } from "./powershell/paster.ts";
import { createRecorder, type Microphone } from "./recorder.ts";

export interface ControllerParts {
  clock: Clock;
  log: Log;
  keys: KeyWatcher;
  /** The stored key, which may be anything. */
  key: unknown;
  microphone: Microphone;
  createSpeech: KeptAgyParts["createSpeech"];
  captureTarget: Paster["captureTarget"];
  paste(words: string, how: Omit<PasteOptions, "enter">): Promise<void>;
  /** Throws when the disk refuses. */
  save(choice: DictationChoice): void;
  /** Why nobody may dictate now; empty when they may. */
  refusal(): string;
  /** Whether two quick presses keep the microphone open. */
  handsFree(): boolean;
  /** What is pasted for the words that were heard. */
  rewrite(heard: string): string;
  /** Whether the History has the words now. */
  keep(dictated: Dictated): boolean;
}

export interface DictationChoice {
  enabled: boolean;
  key: WindowsDictationKey;
}

/** Words that agy has heard, pasted or not. */
export interface Dictated {
  rawText: string;
  text: string;
  durationMs: number;
  /** Null when they were not pasted. */
  releaseToPasteMs: number | null;
}

export interface DictationController {
  status(): WindowsDictationStatus;
  /** Rejects when it can't be turned on, and then it stays off. */
  setEnabled(enabled: boolean): Promise<void>;
  /** Rejects when Windows refuses the key, and then the old one goes on working. */
  setKey(key: unknown): Promise<void>;
  /** While Settings record a new key, the old one does nothing. */
  suspendKeys(): void;
  resumeKeys(): Promise<void>;
  /** Begins a dictation, or ends the one that records. */
  toggle(): Promise<void>;
  /** Drops the dictation, and starts agy anew. */
  cancel(): void;
  fail(why: string): void;
  hear(pcm: Buffer): void;
  microphoneFailed(why: string): void;
  /** agy is started again when it is next needed. */
  releaseEngine(): void;
  /** Resolves when nothing of it runs any more. */
  close(): Promise<void>;
  readonly onChange: Listen<[status: WindowsDictationStatus]>;
}

/** Shorter recordings are dropped: agy makes a sentence up when it hears next to nothing. */
const MIN_RECORDING_MS = 500;
/** The last sound is still on its way when the key is let go. */
const TAIL_MS = 250;
const KEPT = " Your text is saved in Dictation > History.";
const NO_MICROPHONE =
  "Tamsel cannot use the microphone. Check Windows Settings > Privacy & security > Microphone.";

/** What the controller does at the moment, with what belongs to just that. */
type Phase =
  | { state: "off" | "idle" }
  | { state: "error"; why: string }
  | { state: "starting"; isLocked: boolean; endsWhenRecording: boolean }
  | { state: "recording"; isLocked: boolean; since: number; target: string }
  | { state: "transcribing"; since: number };

export function createDictationController(parts: ControllerParts): DictationController {
  return new Controller(parts);
}

class Controller implements DictationController {
  readonly #parts: ControllerParts;
  readonly #changed = new Signal<[WindowsDictationStatus]>();
  readonly onChange = this.#changed.listen;
  readonly #recorder: ReturnType<typeof createRecorder>;
  readonly #agy: KeptAgy;
  readonly #gestures: Gestures;
  #isEnabled = false;
  #key: ReturnType<typeof normalizeKey>;
  /** Why the key can't be watched any more. Empty while it can. */
  #keyProblem = "";
  #phase: Phase = { state: "off" };
  /** The words of the last dictation, or those that agy has heard so far. */
  #text = "";
  /**
   * The dictation that runs. Whatever ends it early puts another one here, by which its later steps see that
   * they are void.
   */
  #current = new AbortController();

  constructor(parts: ControllerParts) {
    this.#parts = parts;
    this.#key = normalizeKey(parts.key);
    this.#recorder = createRecorder(parts.microphone, parts.clock);
    this.#agy = new KeptAgy({
      createSpeech: parts.createSpeech,
      heard: (words) => {
        if (this.#phase.state !== "recording") return;
        this.#text = words;
        this.#tell();
      },
      failed: (why) => {
        this.#keepWords();
        this.#renew();
        this.fail(why);
      },
      changed: () => this.#tell(),
    });
    this.#gestures = this.#followGestures();
    parts.keys.onLost((why) => {
      this.#keyProblem = why;
      if (this.#isWaiting()) this.#rest();
    });
  }

  status(): WindowsDictationStatus {
    const phase = this.#phase;
    return {
      enabled: this.#isEnabled,
      state: phase.state,
      text: this.#text,
      error: phase.state === "error" ? phase.why : "",
      shortcut: this.#key.label,
      key: { code: this.#key.code, mods: this.#key.mods },
      locked: "isLocked" in phase && phase.isLocked,
      ready: this.#agy.isReady(),
      busy: phase.state === "starting" || phase.state === "transcribing",
    };
  }

  // ------------------------------------------------------------------------------------------------ one dictation

  toggle(): Promise<void> {
    return this.#toggle(false);
  }

  async #toggle(isLocked: boolean): Promise<void> {
    const { state } = this.#phase;
    if (!this.#isEnabled || state === "starting" || state === "transcribing") return;
    if (state === "recording") return this.#finish();
    const own = this.#renew();
    this.#text = "";
    const starting = { state: "starting" as const, isLocked, endsWhenRecording: false };
    this.#enter(starting);
    this.#recorder.begin();
    let target: string | null;
    try {
      target = await this.#parts.captureTarget(own.signal);
      if (own !== this.#current) return;
      if (!target) throw new Error("Click a text field before starting dictation.");
      const speech = await this.#agy.open();
      if (own !== this.#current) return;
      await this.#agy.record(speech);
    } catch (failure) {
      if (own === this.#current) this.fail(messageOf(failure));
      return;
    }
    if (own !== this.#current) return;
    const since = this.#parts.clock.now();
    this.#recorder.streamTo((pcm) => this.#agy.append(pcm));
    this.#enter({ state: "recording", isLocked, since, target });
    if (starting.endsWhenRecording) await this.#finish();
  }

  async #finish(): Promise<void> {
    const phase = this.#phase;
    if (phase.state !== "recording") return;
    const { clock } = this.#parts;
    const own = this.#current;
    const endedAt = clock.now();
    const durationMs = this.#recordedMs();
    if (durationMs < MIN_RECORDING_MS) {
      this.#enter({ state: "transcribing", since: phase.since });
      await this.#agy.forget();
      if (own !== this.#current) return;
      this.#text = "";
      return this.fail(`That was too short. Hold ${this.#key.label} while you speak.`);
    }
    await sleep(clock, TAIL_MS);
    // A second press may have ended the dictation in the meantime.
    if (own !== this.#current || this.#phase !== phase || !this.#agy.isListening()) return;
    this.#enter({ state: "transcribing", since: phase.since });
    const rawText = await this.#agy.finish();
    if (own !== this.#current || rawText === null) return;
    this.#text = this.#rewritten(rawText);
    const isPasted = await this.#paste(own, { rawText, text: this.#text, durationMs }, phase.target, endedAt);
    if (isPasted) this.#rest();
  }

  /**
   * Pastes the words, and returns whether the dictation has come to its end with that. Words that Windows
   * doesn't take are kept, and the user is told.
   */
  async #paste(
    own: AbortController,
    words: Omit<Dictated, "releaseToPasteMs">,
    target: string,
    endedAt: number,
  ): Promise<boolean> {
    const { clock, keep, log, paste } = this.#parts;
    const releaseToPasteMs = () => clock.now() - endedAt;
    if (words.text) {
      try {
        const isWanted = () => own === this.#current && this.#isEnabled;
        await paste(words.text, { target, isWanted, signal: own.signal });
      } catch (failure) {
        if (own !== this.#current) return false;
        const isKept = keep({ ...words, releaseToPasteMs: null });
        this.fail(`${messageOf(failure)}${isKept ? KEPT : ""}`);
        return false;
      }
      if (own !== this.#current) return false;
      keep({ ...words, releaseToPasteMs: releaseToPasteMs() });
    }
    const characters = words.text.length;
    log(`[windows-dictation] completed characters=${characters} releaseToPasteMs=${releaseToPasteMs()}`);
    return true;
  }

  #rewritten(heard: string): string {
    return attempt(() => this.#parts.rewrite(heard).trim()) || heard;
  }

  /** Keeps the words that agy had heard before a failure, so that the user can find them in the History. */
  #keepWords(): void {
    if (!this.#text) return;
    this.#parts.keep({
      rawText: this.#text,
      text: this.#rewritten(this.#text),
      durationMs: this.#recordedMs(),
      releaseToPasteMs: null,
    });
  }

  /**
   * How long the dictation has lasted. It begins with the press of the key, when the microphone is turned on,
   * and not when agy records.
   */
  #recordedMs(): number {
    const now = this.#parts.clock.now();
    const since = "since" in this.#phase ? this.#phase.since : now;
    return Math.max(0, now - (this.#recorder.startedAt() ?? since));
  }

  /** Drops the dictation. agy stays open. */
  #discard(): void {
    this.#renew();
    this.#text = "";
    void this.#agy.forget();
    this.#rest();
  }

  cancel = (): void => {
    this.#renew();
    this.#text = "";
    this.#agy.close();
    this.#rest();
    this.#warm();
  };

  fail(why: string): void {
    this.#enter({ state: "error", why });
  }

  hear(pcm: Buffer): void {
    this.#recorder.hear(pcm);
  }

  microphoneFailed(why: string): void {
    const { state } = this.#phase;
    if (state !== "starting" && state !== "recording") {
      this.#recorder.end();
      return;
    }
    this.#keepWords();
    this.#renew();
    this.#text = "";
    void this.#agy.forget();
    this.fail(why || NO_MICROPHONE);
  }

  releaseEngine(): void {
    this.#agy.close();
  }

  // ------------------------------------------------------------------------------------------------ switch and key

  async setEnabled(enabled: boolean): Promise<void> {
    if (!enabled) return this.#turnOff();
    if (this.#isEnabled) return;
    await this.#watch(this.#key);
    this.#isEnabled = true;
    try {
      this.#save();
    } catch (failure) {
      this.#isEnabled = false;
      this.#parts.keys.stop();
      throw failure;
    }
    this.#rest();
    this.#warm();
  }

  /** Also writes the choice when it was off already: a start may have failed to turn it on. */
  #turnOff(): void {
    this.#end();
    this.#save();
  }

  #end(): void {
    this.#isEnabled = false;
    this.#parts.keys.stop();
    this.#gestures.letGo();
    this.cancel();
  }

  async setKey(value: unknown): Promise<void> {
    const next = normalizeKey(value);
    this.#gestures.letGo();
    if (this.#isEnabled) {
      try {
        await this.#watch(next);
      } catch (failure) {
        await this.#watch(this.#key).catch(() => {});
        throw failure;
      }
    }
    this.#key = next;
    this.#tell();
    this.#save();
  }

  suspendKeys(): void {
    if (!this.#isEnabled) return;
    this.#parts.keys.stop();
    this.#gestures.letGo();
  }

  async resumeKeys(): Promise<void> {
    if (this.#isEnabled) await this.#watch(this.#key);
  }

  async close(): Promise<void> {
    this.#end();
    await this.#agy.closed();
  }

  async #watch(key: unknown): Promise<void> {
    await this.#parts.keys.start(key);
    if (!this.#keyProblem) return;
    this.#keyProblem = "";
    if (this.#phase.state === "error") this.#rest();
  }

  #save(): void {
    const { code, mods } = this.#key;
    this.#parts.save({ enabled: this.#isEnabled, key: { code, mods } });
  }

  #followGestures(): Gestures {
    const { clock, keys, refusal, handsFree } = this.#parts;
    return followGestures({
      clock,
      keys,
      status: () => this.status(),
      refusal,
      handsFree,
      fail: (why) => this.fail(why),
      listen: this.#recorder.begin,
      unlisten: this.#recorder.end,
      start: (isLocked) => {
        // A click on the pill may have begun a dictation since the press.
        if (this.#isWaiting()) void this.#toggle(isLocked);
      },
      finish: () => {
        if (this.#phase.state === "starting") this.#phase.endsWhenRecording = true;
        else void this.#finish();
      },
      discard: () => this.#discard(),
    });
  }

  // ----------------------------------------------------------------------------------------------------- the phase

  #isWaiting(): boolean {
    return this.#phase.state === "idle" || this.#phase.state === "error";
  }

  #enter(phase: Phase): void {
    this.#phase = phase;
    if (phase.state !== "starting" && phase.state !== "recording") this.#recorder.end();
    this.#tell();
  }

  #rest(): void {
    if (!this.#isEnabled) this.#enter({ state: "off" });
    else if (this.#keyProblem) this.fail(this.#keyProblem);
    else this.#enter({ state: "idle" });
  }

  /** Ends the running dictation, so that its later steps are void, and returns the next one. */
  #renew(): AbortController {
    this.#current.abort();
    this.#current = new AbortController();
    return this.#current;
  }

  /**
   * Starts agy before it is needed, since that takes several seconds. If it fails, the next press tries again
   * and says why.
   */
  #warm(): void {
    if (this.#isEnabled) this.#agy.open().catch(() => {});
  }

  #tell(): void {
    this.#changed.emit(this.status());
  }
}
