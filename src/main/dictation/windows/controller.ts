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
import type { AgySpeech } from "../agy/agy-speech.ts";
import { followGestures } from "./gestures.ts";
import { normalizeKey } from "./powershell/dictation-key.ts";
import type { KeyWatcher } from "./powershell/key-watcher.ts";
import type { PasteOptions, Paster } from "./powershell/paster.ts";
import { createRecorder, type Microphone } from "./recorder.ts";

export interface ControllerParts {
  clock: Clock;
  log: Log;
  keys: KeyWatcher;
  /** As it was stored. */
  key: unknown;
  microphone: Microphone;
  /** An engine that is not open yet. Throws a sentence for the user. */
  createSpeech(): AgySpeech;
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

/** agy makes a sentence up when it hears next to nothing. */
const MIN_RECORDING_MS = 500;
/** The last sound is still on its way when the key is let go. */
const TAIL_MS = 250;
const KEPT = " Your text is saved in Dictation > History.";
const NO_MICROPHONE =
  "Tamsel cannot use the microphone. Check Windows Settings > Privacy & security > Microphone.";

export function createDictationController(parts: ControllerParts): DictationController {
  const { clock, keys } = parts;
  const changed = new Signal<[WindowsDictationStatus]>();
  const recorder = createRecorder(parts.microphone, clock);
  let state: WindowsDictationStatus["state"] = "off";
  let isEnabled = false;
  let key = normalizeKey(parts.key);
  let text = "";
  let error = "";
  let isLocked = false;
  let keyProblem = "";
  /** The dictation that runs. Whatever ends it early puts another in its place. */
  let current = new AbortController();
  let endsWhenRecording = false;
  let recordingAt = 0;
  let target = "";
  let engine: AgySpeech | null = null;
  let opening: Promise<AgySpeech> | null = null;
  /** The engine that was told to record, until it has given its words. */
  let listening: AgySpeech | null = null;
  let lastClosed: Promise<unknown> = Promise.resolve();

  const status = (): WindowsDictationStatus => ({
    enabled: isEnabled,
    state,
    text,
    error,
    shortcut: key.label,
    key: { code: key.code, mods: key.mods },
    locked: isLocked,
    ready: engine !== null && opening === null,
    busy: state === "starting" || state === "transcribing",
  });
  const tell = () => changed.emit(status());

  function update(next: typeof state, why = ""): void {
    state = next;
    error = why;
    if (next !== "starting" && next !== "recording") {
      isLocked = false;
      recorder.end();
    }
    tell();
  }

  function rest(): void {
    if (!isEnabled) update("off");
    else if (keyProblem) update("error", keyProblem);
    else update("idle");
  }

  /** Makes every step of the dictation that runs void, and answers the next one. */
  function renew(): AbortController {
    current.abort();
    current = new AbortController();
    return current;
  }

  // --------------------------------------------------------------------------------------------------------- agy

  function release(speech: AgySpeech | null): void {
    if (!speech) return;
    // Forgotten first, so that its closing is no failure.
    if (engine === speech) {
      engine = null;
      opening = null;
    }
    if (listening === speech) listening = null;
    lastClosed = speech.close();
  }

  async function stopListening(): Promise<void> {
    const speech = listening;
    listening = null;
    await speech?.cancel().catch(() => release(speech));
  }

  function engineFailed(speech: AgySpeech, why: string): void {
    if (engine !== speech) return;
    const isNeeded = listening === speech;
    release(speech);
    // Between dictations, and once it has given its words, it is no matter: the next press starts it again, and says
    // what goes wrong then.
    if (!isNeeded) return;
    keepWords();
    renew();
    update("error", why);
  }

  /** One start at a time, which all who need agy share. */
  async function ensureEngine(): Promise<AgySpeech> {
    if (opening) return opening;
    if (engine) return engine;
    const speech = parts.createSpeech();
    engine = speech;
    speech.onPartial((words) => {
      if (engine !== speech || state !== "recording") return;
      text = words;
      tell();
    });
    speech.onFailed(({ message }) => engineFailed(speech, message));
    const opened = speech.open().then(
      () => speech,
      (failure) => {
        release(speech);
        throw failure;
      },
    );
    opening = opened;
    try {
      return await opened;
    } finally {
      if (opening === opened) opening = null;
      tell();
    }
  }

  /** agy takes several seconds to start, so it does before it is needed. The next press says what went wrong. */
  function warm(): void {
    if (isEnabled) ensureEngine().catch(() => {});
  }

  // ------------------------------------------------------------------------------------------------ one dictation

  async function toggle({ locked = false } = {}): Promise<void> {
    if (!isEnabled || state === "starting" || state === "transcribing") return;
    if (state === "recording") return finish();
    const own = renew();
    text = "";
    endsWhenRecording = false;
    isLocked = locked;
    update("starting");
    recorder.begin();
    try {
      const inFront = await parts.captureTarget(own.signal);
      if (own !== current) return;
      if (!inFront) throw new Error("Click a text field before starting dictation.");
      target = inFront;
      const speech = await ensureEngine();
      if (own !== current) return;
      listening = speech;
      await speech.start().catch((failure) => {
        release(speech);
        throw failure;
      });
    } catch (failure) {
      if (own === current) update("error", messageOf(failure));
      return;
    }
    if (own !== current) return;
    recordingAt = clock.now();
    recorder.streamTo(passOn);
    update("recording");
    if (endsWhenRecording) await finish();
  }

  function passOn(pcm: Buffer): void {
    try {
      listening?.append(pcm);
    } catch {
      // An engine that takes no more sound has failed, and says so itself.
    }
  }

  async function finish(): Promise<void> {
    if (state !== "recording") return;
    const own = current;
    const endedAt = clock.now();
    const durationMs = Math.max(0, endedAt - (recorder.startedAt() ?? recordingAt));
    if (durationMs < MIN_RECORDING_MS) {
      update("transcribing");
      await stopListening();
      if (own !== current) return;
      text = "";
      return update("error", `That was too short. Hold ${key.label} while you speak.`);
    }
    await sleep(clock, TAIL_MS);
    // A second press may have ended it meanwhile.
    if (own !== current || state !== "recording" || !listening) return;
    const speech = listening;
    update("transcribing");
    let rawText: string;
    try {
      rawText = (await speech.finish()).trim();
    } catch (failure) {
      if (own === current) engineFailed(speech, messageOf(failure));
      return;
    }
    if (own !== current) return;
    listening = null;
    text = rewritten(rawText);
    const releaseToPasteMs = () => clock.now() - endedAt;
    if (text) {
      const words = { rawText, text, durationMs };
      try {
        const isWanted = () => own === current && isEnabled;
        await parts.paste(text, { target, isWanted, signal: own.signal });
      } catch (failure) {
        if (own !== current) return;
        const isKept = parts.keep({ ...words, releaseToPasteMs: null });
        return update("error", `${messageOf(failure)}${isKept ? KEPT : ""}`);
      }
      if (own !== current) return;
      parts.keep({ ...words, releaseToPasteMs: releaseToPasteMs() });
    }
    parts.log(
      `[windows-dictation] completed characters=${text.length} releaseToPasteMs=${releaseToPasteMs()}`,
    );
    rest();
  }

  function rewritten(heard: string): string {
    try {
      return parts.rewrite(heard).trim() || heard;
    } catch {
      return heard;
    }
  }

  /** What agy had heard when it failed is no whole dictation, but it can still be found. */
  function keepWords(): void {
    if (!text) return;
    const durationMs = Math.max(0, clock.now() - (recorder.startedAt() ?? recordingAt));
    parts.keep({ rawText: text, text: rewritten(text), durationMs, releaseToPasteMs: null });
  }

  /** agy stays open. */
  function discard(): void {
    renew();
    text = "";
    void stopListening();
    rest();
  }

  function cancel(): void {
    renew();
    text = "";
    release(engine);
    rest();
    warm();
  }

  // ------------------------------------------------------------------------------------------------ switch and key

  async function watch(watched: unknown): Promise<void> {
    await keys.start(watched);
    if (!keyProblem) return;
    keyProblem = "";
    if (state === "error") rest();
  }

  const save = () => parts.save({ enabled: isEnabled, key: { code: key.code, mods: key.mods } });

  async function setEnabled(enabled: boolean): Promise<void> {
    if (!enabled) return turnOff();
    if (isEnabled) return;
    await watch(key);
    isEnabled = true;
    try {
      save();
    } catch (failure) {
      isEnabled = false;
      keys.stop();
      throw failure;
    }
    rest();
    warm();
  }

  /** Also writes the choice when it was off already: a start may have failed to turn it on. */
  function turnOff(): void {
    isEnabled = false;
    keys.stop();
    gestures.letGo();
    cancel();
    save();
  }

  const gestures = followGestures({
    clock,
    keys,
    status,
    refusal: parts.refusal,
    handsFree: parts.handsFree,
    fail: (why) => update("error", why),
    listen: recorder.begin,
    unlisten: recorder.end,
    start(locked) {
      // The pill may have begun one since the press.
      if (state === "idle" || state === "error") void toggle({ locked });
    },
    finish() {
      if (state === "starting") endsWhenRecording = true;
      else void finish();
    },
    discard,
  });
  keys.onLost((why) => {
    keyProblem = why;
    if (state === "idle" || state === "error") rest();
  });

  return {
    status,
    setEnabled,
    toggle: () => toggle(),
    cancel,
    fail: (why) => update("error", why),
    hear: recorder.hear,
    releaseEngine: () => release(engine),
    onChange: changed.listen,

    async setKey(value) {
      const next = normalizeKey(value);
      gestures.letGo();
      if (isEnabled) {
        try {
          await watch(next);
        } catch (failure) {
          await watch(key).catch(() => {});
          throw failure;
        }
      }
      key = next;
      tell();
      save();
    },
    suspendKeys() {
      if (!isEnabled) return;
      keys.stop();
      gestures.letGo();
    },
    async resumeKeys() {
      if (isEnabled) await watch(key);
    },

    microphoneFailed(why) {
      if (state !== "starting" && state !== "recording") return recorder.end();
      keepWords();
      renew();
      text = "";
      void stopListening();
      update("error", why || NO_MICROPHONE);
    },

    async close() {
      isEnabled = false;
      keys.stop();
      gestures.letGo();
      cancel();
      await lastClosed;
    },
  };
}
