/**
 * What presses of the dictation key mean. While it is held, it dictates. Two quick presses lock the
 * microphone open until the next one. Pressed with another key it is a shortcut of the app in front, such as
 * Ctrl+C, and no dictation.
 */

import type { WindowsDictationStatus } from "../../../common/contract/dictation.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { KeyWatcher } from "./powershell/key-watcher.ts";

export interface GestureParts {
  clock: Clock;
  keys: KeyWatcher;
  status(): WindowsDictationStatus;
  refusal(): string;
  handsFree(): boolean;
  fail(why: string): void;
  /** The microphone runs from the press, before it is known what the press means. */
  listen(): void;
  unlisten(): void;
  start(locked: boolean): void;
  /** Ends the dictation, also while it still starts. */
  finish(): void;
  discard(): void;
}

const HOLD_MIN_MS = 250;
const DOUBLE_TAP_MS = 400;

export interface Gestures {
  /** Called when the key is no longer watched, so that its release will not be heard. */
  letGo(): void;
}

export function followGestures(parts: GestureParts): Gestures {
  const { clock, keys, status } = parts;
  /** The press that lasts now. Null when the key is up, or when its release means nothing. */
  let press: { at: number; isHold: boolean; cancelTimer: CancelTimer } | null = null;
  let lastTapAt = Number.NEGATIVE_INFINITY;

  function clear(): void {
    press?.cancelTimer();
    press = null;
  }

  keys.onDown(() => {
    clear();
    const { enabled, state } = status();
    if (!enabled) return;
    // The key was up before this press, and the dictation still records. So only this press can end it.
    if (state === "recording") return parts.finish();
    if (state !== "idle" && state !== "error") return;
    const refusal = parts.refusal();
    if (refusal) return parts.fail(refusal);

    const at = clock.now();
    if (at - lastTapAt <= DOUBLE_TAP_MS && parts.handsFree()) {
      lastTapAt = Number.NEGATIVE_INFINITY;
      return parts.start(true);
    }
    parts.listen();
    const own = {
      at,
      isHold: false,
      cancelTimer: clock.after(HOLD_MIN_MS, () => {
        own.isHold = true;
        parts.start(false);
      }),
    };
    press = own;
  });

  function letGo(): typeof press {
    const ended = press;
    clear();
    if (ended?.isHold) parts.finish();
    else if (ended) parts.unlisten();
    return ended;
  }

  keys.onUp(() => {
    const ended = letGo();
    if (ended && !ended.isHold) lastTapAt = ended.at;
  });

  keys.onChord(() => {
    const ended = press;
    clear();
    if (!ended) return;
    if (ended.isHold) parts.discard();
    else parts.unlisten();
  });

  return { letGo };
}
