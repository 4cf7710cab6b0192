/** Hears the dictation key on Windows, whichever app is in front. */

import type { Listen } from "../../../../platform/desktop.ts";
import { Signal } from "../../../../platform/signal.ts";
import type { Clock } from "../../../base/clock.ts";
import { type DescribedKey, normalizeKey } from "./dictation-key.ts";
import { scriptFor } from "./key-hook.ts";
import type { StartScript } from "./script-run.ts";

export interface KeyWatcher {
  /** Resolves once Windows watches the key, in place of any other. Rejects with a sentence for the user. */
  start(key: unknown): Promise<DescribedKey>;
  stop(): void;
  /** Once for each press, however long the key is held. */
  readonly onDown: Listen<[]>;
  readonly onUp: Listen<[]>;
  /** Another key went down while this one was held. */
  readonly onChord: Listen<[]>;
  /** The key can't be watched any more, and all tries to go on have failed. */
  readonly onLost: Listen<[why: string]>;
}

export const NOT_WATCHED = "Windows did not let Tamsel watch the dictation key. Try again.";

const READY_MS = 15_000;
/** How long it waits before each new try. */
const PAUSES_MS = [1000, 5000, 30_000];
/** After a script has run for so long, its end counts as the first failure again. */
const STEADY_MS = 60_000;

export function createKeyWatcher(startScript: StartScript, clock: Clock): KeyWatcher {
  const signals = { down: new Signal(), up: new Signal(), chord: new Signal() };
  const lost = new Signal<[string]>();
  /** Ends the script that runs, or the pause before the next one. */
  let stopCurrent = () => {};
  /** Nothing that an earlier start set off may go on after a later one, or after a stop. */
  let generation = 0;

  function stop(): void {
    generation++;
    stopCurrent();
    stopCurrent = () => {};
  }

  function start(value: unknown): Promise<DescribedKey> {
    stop();
    const own = generation;
    const key = normalizeKey(value);
    let failures = 0;
    return watch(key, wentAway);

    function wentAway(ranMs: number): void {
      if (own !== generation) return;
      if (ranMs >= STEADY_MS) failures = 0;
      const pause = PAUSES_MS[failures++];
      if (pause === undefined) {
        lost.emit(NOT_WATCHED);
        return;
      }
      stopCurrent = clock.after(pause, () => {
        // A script that never gets ready is one more failure.
        watch(key, wentAway).catch(() => wentAway(0));
      });
    }
  }

  /** One run of the script. `wentAway` is called when it ends by itself after it was ready. */
  function watch(key: DescribedKey, wentAway: (ranMs: number) => void): Promise<DescribedKey> {
    const { promise, resolve, reject } = Promise.withResolvers<DescribedKey>();
    let readyAt: number | null = null;
    let isDown = false;

    const run = startScript(scriptFor(key), {
      heard({ type }) {
        if (type === "ready") {
          cancelTimer();
          readyAt = clock.now();
          resolve(key);
        } else if (type === "error") giveUp();
        else if (type === "down" || type === "up" || type === "chord") {
          if (type !== "chord") isDown = type === "down";
          signals[type].emit();
        }
      },
      ended(reason) {
        if (readyAt === null) return giveUp(reason);
        // Nobody would otherwise end a dictation that lasts as long as the key is held.
        if (isDown) signals.up.emit();
        wentAway(clock.now() - readyAt);
      },
    });
    const cancelTimer = clock.after(READY_MS, giveUp);
    stopCurrent = giveUp;
    return promise;

    function giveUp(reason = ""): void {
      cancelTimer();
      run.stop();
      reject(new Error(reason || NOT_WATCHED));
    }
  }

  return {
    start,
    stop,
    onDown: signals.down.listen,
    onUp: signals.up.listen,
    onChord: signals.chord.listen,
    onLost: lost.listen,
  };
}
