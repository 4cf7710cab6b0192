/** Takes waiting notes to their helpers. It has no timer while none waits. */

import type { CancelTimer, Clock } from "../../base/clock.ts";
import { messageOf } from "../../base/thrown.ts";
import type { ClaimedNote, MailboxStore, Outcome } from "./mailbox-store.ts";

const TICK_MS = 1000;
const MOST_AT_ONCE = 4;

interface WorkerParts {
  clock: Clock;
  store: MailboxStore;
  /** Passes a note on, which may take a whole turn of the main agent. */
  deliver(note: ClaimedNote): Promise<Outcome>;
  onError(error: unknown): void;
}

export function createMailboxWorker({ clock, store, deliver, onError }: WorkerParts) {
  /** The notes that are on their way. */
  const active = new Set<string>();
  let cancelTimer: CancelTimer | undefined;
  let isStopped = false;

  function tick(): void {
    try {
      while (active.size < MOST_AT_ONCE) {
        const note = store.claim();
        if (!note) break;
        active.add(note.id);
        void run(note);
      }
      if (!store.isAnyWaiting()) rest();
    } catch (error) {
      onError(error);
    }
  }

  async function run(note: ClaimedNote): Promise<void> {
    try {
      const outcome = await deliver(note).catch(
        (error): Outcome => ({
          status: "uncertain",
          error: messageOf(error) || "Delivery could not be confirmed.",
        }),
      );
      store.settle(note.id, outcome);
    } catch (error) {
      onError(error);
    } finally {
      active.delete(note.id);
      wake();
    }
  }

  function rest(): void {
    cancelTimer?.();
    cancelTimer = undefined;
  }

  /** Looks for notes. It is called whenever one may wait. */
  function wake(): void {
    if (!isStopped) cancelTimer ??= clock.every(TICK_MS, tick);
  }

  return {
    isActive: (id: string) => active.has(id),
    wake,
    /** Ends the work for good. What is on its way is settled when it ends, or by the next start. */
    stop() {
      isStopped = true;
      rest();
    },
  };
}
