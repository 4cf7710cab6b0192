/** Pastes dictated words on Windows, into the window that was in front when the dictation began. */

import { type Fields, textOf } from "../../../../common/rules/loose-json.ts";
import type { Clipboard } from "../../../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../../../base/clock.ts";
import { PASTE_SCRIPT } from "./paste-script.ts";
import type { StartScript } from "./script-run.ts";

export interface Paster {
  /** Starts its script ahead, which takes a second. */
  warm(): Promise<void>;
  /** The window in front; empty when there is none. */
  captureTarget(signal: AbortSignal): Promise<string>;
  /** Rejects with a sentence for the user. Words that are no longer wanted are not pasted, which is no failure. */
  paste(words: string, how: PasteOptions): Promise<void>;
  close(): void;
}

export interface PasteOptions {
  target: string;
  isWanted(): boolean;
  signal: AbortSignal;
  /** Presses Return after the words. */
  enter: boolean;
}

interface Worker {
  ask(
    request: { action: "target" | "paste"; target?: string; enter?: boolean },
    signal: AbortSignal,
  ): Promise<Fields>;
  readonly ready: Promise<void>;
  hasFailed(): boolean;
  close(why: string): void;
}

const READY_MS = 10_000;
/** The script itself waits 5 seconds for keys that are still held, and then says so. */
const LIMITS_MS = { target: 5000, paste: 7000 };
const CANCELLED = "Dictation was cancelled.";
/** Reasons that tell the user what to do. */
const TELLING = ["Let go of the keys", "Windows blocked pasting", "focused window changed"];

export function createPaster(
  startScript: StartScript,
  clock: Clock,
  clipboard: Pick<Clipboard, "writeText">,
): Paster {
  let worker: Worker | null = null;

  function current(): Worker {
    if (!worker || worker.hasFailed()) worker = startWorker(startScript, clock);
    return worker;
  }

  return {
    warm: () => current().ready,
    captureTarget: async (signal) => textOf((await current().ask({ action: "target" }, signal)).target),
    close() {
      worker?.close("Windows dictation paste closed.");
      worker = null;
    },

    async paste(words, { target, isWanted, signal, enter }) {
      if (!isWanted()) return;
      try {
        await clipboard.writeText(words);
        if (isWanted()) await current().ask({ action: "paste", target, enter }, signal);
      } catch (error) {
        const why = error instanceof Error ? error.message : "";
        throw new Error(TELLING.some((part) => why.includes(part)) ? why : "Windows could not paste.");
      }
    },
  };
}

/** One run of the script. It never works again after a failure, a late answer or a cancelled request. */
function startWorker(startScript: StartScript, clock: Clock): Worker {
  const ready = Promise.withResolvers<void>();
  // A failure is reported to those who wait for `ready`. It mustn't count as an unhandled rejection besides.
  ready.promise.catch(() => {});
  const pending = new Map<
    number,
    { resolve(reply: Fields): void; reject(error: Error): void; cleanUp(): void }
  >();
  let lastId = 0;
  let failure: Error | null = null;

  const run = startScript(PASTE_SCRIPT, {
    heard(reply) {
      if (reply.ready === true) {
        cancelStart();
        return ready.resolve();
      }
      const request = pending.get(Number(reply.id));
      if (!request) return;
      pending.delete(Number(reply.id));
      request.cleanUp();
      if (reply.ok === true) request.resolve(reply);
      else request.reject(new Error(textOf(reply.error) || "Windows could not paste."));
    },
    ended: (reason) => close(reason || "Windows dictation paste stopped. Try again."),
  });
  const cancelStart: CancelTimer = clock.after(READY_MS, () =>
    close("Windows could not prepare dictation paste. Try again."),
  );

  function close(why: string): void {
    if (failure) return;
    failure = new Error(why);
    cancelStart();
    ready.reject(failure);
    for (const { reject, cleanUp } of pending.values()) {
      cleanUp();
      reject(failure);
    }
    pending.clear();
    run.stop();
  }

  return {
    ready: ready.promise,
    hasFailed: () => failure !== null,
    close,

    async ask({ action, target = "", enter = false }, signal) {
      if (!/^\d*$/.test(target)) throw new Error("Invalid paste request.");
      if (signal.aborted) throw new Error(CANCELLED);
      await ready.promise;
      if (signal.aborted || failure) throw new Error(CANCELLED);

      const id = ++lastId;
      const { promise, resolve, reject } = Promise.withResolvers<Fields>();
      const cancel = () => close(CANCELLED);
      const cancelTimer = clock.after(LIMITS_MS[action], () => close("Windows dictation paste timed out."));
      signal.addEventListener("abort", cancel);
      pending.set(id, {
        resolve,
        reject,
        cleanUp() {
          cancelTimer();
          signal.removeEventListener("abort", cancel);
        },
      });
      run.send({ id, action, target, enter });
      return promise;
    },
  };
}
