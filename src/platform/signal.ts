import type { Cancelable, Listen } from "./desktop.ts";

/** One kind of event of one object. Others call `listen`, and only the object itself calls `emit`. */
export class Signal<Event extends unknown[] = []> {
  readonly #listeners = new Set<(...event: Event) => void>();

  readonly listen: Listen<Event> = (listener) => {
    // A wrapper of its own, so that one function may listen twice and end each time apart.
    const entry = (...event: Event) => listener(...event);
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  };

  get hasListeners(): boolean {
    return this.#listeners.size > 0;
  }

  emit(...event: Event): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(...event);
      } catch (error) {
        // One listener's fault is the process's to report, not a reason for the others to miss the event.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}

/** Emits an event that listeners may stop, and returns whether one did. */
export function prevented(signal: Signal<[event: Cancelable]>): boolean {
  let stopped = false;
  signal.emit({
    preventDefault: () => {
      stopped = true;
    },
  });
  return stopped;
}
