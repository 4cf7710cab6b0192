import { type Clock, within } from "../../base/clock.ts";

/** Processes that hold a session, which takes no second writer until they exit. */
export class ExitingProcesses {
  readonly #clock: Clock;
  readonly #bySession = new Map<string, Promise<void>>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  add(sessionId: string, closed: Promise<void>): void {
    if (!sessionId) return;
    this.#bySession.set(sessionId, closed);
    void closed.then(() => {
      if (this.#bySession.get(sessionId) === closed) this.#bySession.delete(sessionId);
    });
  }

  /**
   * Waits until no process holds the session. Never longer than the limit, so that a process which hangs on
   * its way out can't block a chat.
   */
  async free(sessionId: string, limitMs: number): Promise<void> {
    const closed = this.#bySession.get(sessionId);
    if (closed) await within(this.#clock, limitMs, closed, undefined);
  }
}
