/**
 * All work that goes on for chats outside their turns, and what it is for. A domain that runs such work notes
 * it here when it begins, and when nobody has to hear of it any more. All other code asks here whether
 * something still runs, and for which errand.
 */
import type { TurnOutcome } from "../../../common/contract/records/chat.ts";
import type { Clock } from "../../base/clock.ts";

/**
 * One thing that was asked for, by a message of the user's or a run of a schedule, with all that follows from it: agents
 * and jobs that work on, and the turns that report on them.
 */
export interface Errand {
  /** The row of that message; empty until it is saved. */
  rowId: string;
  /** The sender waits until all of it is over, and tells the user how it ended. */
  isAwaited: boolean;
  /** The outcome of what ended last for this errand. */
  ended?: { place: number; outcome: TurnOutcome };
}

export const newErrand = (): Errand => ({ rowId: "", isAwaited: false });

export interface Work {
  readonly chatId: string;
  /** A command may be a server, which never ends. */
  readonly kind: "agent" | "command" | "job" | "review";
  /** More than one when it began in a turn that reported on several. */
  readonly errands: readonly Errand[];
  readonly since: number;
  /** How it ended, until nobody has to hear of that any more. */
  ending?: Ending;
}

export interface Ending {
  status: "completed" | "failed" | "stopped";
  /** Its last words. */
  answer: string;
  /** Its place in the order of all ends, also those of turns. Two may fall into one millisecond. */
  place: number;
}

export class WorkRecord {
  readonly #clock: Clock;
  readonly #onLess: (chatId: string) => void;
  readonly #open = new Set<Work>();
  /** What the running turns are for. */
  readonly #turns = new Set<readonly Errand[]>();
  readonly #awaiting = new Set<() => void>();
  #ends = 0;

  /** `onLess` hears of each chat in which less goes on than before. */
  constructor(clock: Clock, onLess: (chatId: string) => void) {
    this.#clock = clock;
    this.#onLess = onLess;
  }

  begin(work: Pick<Work, "chatId" | "kind" | "errands">): Work {
    const begun = { ...work, since: this.#clock.now() };
    this.#open.add(begun);
    return begun;
  }

  /** Call this when the work is over, and somebody still has to hear of it. */
  ended(work: Work, status: Ending["status"], answer: string): void {
    work.ending = { status, answer, place: ++this.#ends };
  }

  /** Takes the work out of the record. `isTold`: a turn has told how it ended. */
  close(work: Work, { isTold }: { isTold: boolean }): void {
    if (!this.#open.delete(work)) return;
    const { ending, errands } = work;
    if (ending && !isTold) {
      const ended = { place: ending.place, outcome: outcomeOf(ending) };
      for (const errand of errands) if (ended.place > (errand.ended?.place ?? 0)) errand.ended = ended;
    }
    this.#look();
    this.#onLess(work.chatId);
  }

  /** The chat's work, the oldest first. */
  of(chatId: string): Work[] {
    return this.all.filter((work) => work.chatId === chatId);
  }

  get all(): Work[] {
    return [...this.#open];
  }

  /** Returns what to call when the turn is over, with its outcome unless it was refused. */
  turnBegins(errands: readonly Errand[]): (outcome?: TurnOutcome) => void {
    this.#turns.add(errands);
    return (outcome) => {
      this.#turns.delete(errands);
      const ended = outcome && { place: ++this.#ends, outcome };
      if (ended) for (const errand of errands) errand.ended = ended;
      this.#look();
    };
  }

  /** Resolves when no turn, agent or job works for the errand any more, and the last end has been told. */
  async finished(errand: Errand): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const isAwaited = ({ kind, errands }: Work) =>
      (kind === "agent" || kind === "job") && errands.includes(errand);
    const isInTurn = () => [...this.#turns].some((errands) => errands.includes(errand));
    const look = () => isInTurn() || this.all.some(isAwaited) || resolve();
    this.#awaiting.add(look);
    look();
    await promise;
    this.#awaiting.delete(look);
  }

  #look(): void {
    for (const look of [...this.#awaiting]) look();
  }
}

function outcomeOf({ status, answer }: Ending): TurnOutcome {
  if (status === "completed") return { ok: true, summary: answer };
  return status === "stopped" ? { ok: false, stopped: true } : { ok: false, error: "" };
}
