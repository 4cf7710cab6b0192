import type { Fields } from "../../../common/rules/loose-json.ts";

/** Tells the guard what one record of a CLI says about its running work. See `running-work.ts`. */
export type WorkObserver = (record: Fields, guard: AgentInterruptGuard, sessionId?: string) => void;

/**
 * Whether a turn has workers or commands running. An interrupt may end them, or leave them with nobody to report on
 * them, so a stop that the app makes by itself waits until there are none.
 */
export class AgentInterruptGuard {
  /** Calls that launch a worker and have no answer yet. */
  readonly launches = new Set<string>();
  /** The call that started each task. */
  readonly tools = new Map<string, string>();
  /** The task of each call that runs a command in the foreground. */
  readonly commands = new Map<string, string>();
  readonly #work = new Set<string>();
  readonly #finished = new Set<string>();
  readonly #observer?: WorkObserver;

  constructor(observer?: WorkObserver) {
    this.#observer = observer;
  }

  get blocked(): boolean {
    return this.#work.size > 0 || this.launches.size > 0;
  }

  /** A `sessionId` keeps out what other sessions of the process do. */
  observe(record: Fields, { sessionId }: { sessionId?: string } = {}): void {
    this.#observer?.(record, this, sessionId);
  }

  /** What has ended stays ended, whatever a later list says. */
  start(id: string): void {
    if (id && !this.#finished.has(id)) this.#work.add(id);
  }

  end(id: string): void {
    if (!id) return;
    this.#work.delete(id);
    this.#finished.add(id);
    this.launches.delete(this.tools.get(id) ?? "");
  }
}
