/** A process that speaks one JSON record a line in both directions, where either side may ask and await an answer. */

import { jsonLine } from "../../../common/rules/json-line.ts";
import { type Fields, fieldsOf, isFields, parseJson } from "../../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { attempt } from "../../base/thrown.ts";
import type { CliProcess } from "./cli-process.ts";

/** How one CLI words requests and answers. All else that it prints is news for the `Holder`. */
export interface Dialect {
  /** The app's request with this number, and the id that its answer will carry. */
  request(number: number, body: Fields): { id: unknown; record: Fields };
  /** Undefined for a record that answers nothing. `error` may be empty, and is there only in a refusal. */
  answerIn(record: Fields): { id: unknown; result?: unknown; error?: string } | undefined;
  /** Whether the CLI waits for an answer to this record. */
  isRequest(record: Fields): boolean;
  response(request: Fields, result: object): Fields;
  /** For a request that nobody takes. Left unanswered, it would hold the CLI for good. */
  refusal(request: Fields): Fields;
  failures: { unreachable: string; refused: string; stopped: string; late(body: Fields): string };
}

/** For a CLI that takes messages and prints records, where neither side asks anything. */
export const ONE_WAY: Dialect = {
  request: (id, record) => ({ id, record }),
  answerIn: () => undefined,
  isRequest: () => false,
  response: () => ({}),
  refusal: () => ({}),
  failures: { unreachable: "", refused: "", stopped: "", late: () => "" },
};

/** Whoever receives the process's records: the running turn, or the pool between turns. */
export interface Holder {
  onRecord(record: Fields): void;
  /** True when the holder will answer it. */
  onRequest(request: Fields): boolean;
  onClose(): void;
}

export type Answer =
  | { ok: true; result: Fields }
  /** `closed`: the process went away, and its close will say why. `late`: it may still act on the request. */
  | { ok: false; error: string; closed: boolean; late?: true };

export class LineProtocol {
  readonly process: CliProcess;
  holder?: Holder;
  /** Sees every record first, whoever holds the process. Called without one when the process has closed. */
  tap?: (record?: Fields) => void;
  /** Sees every record before the holder, whoever that is, and returns what the holder gets of it, if anything. */
  gate?: (record: Fields) => Fields | undefined;

  readonly #dialect: Dialect;
  readonly #clock: Clock;
  readonly #waiting = new Map<unknown, (answer: Answer) => void>();
  #requests = 0;

  constructor(process: CliProcess, dialect: Dialect, clock: Clock) {
    this.process = process;
    this.#dialect = dialect;
    this.#clock = clock;
    process.listen({ line: (text) => this.#read(text), close: () => this.#closed() });
  }

  /** False when the process can take no more. */
  send(record: Fields): boolean {
    return this.process.write(jsonLine(record));
  }

  /** A limit of 0 is none, for a request that lasts as long as a turn. Running out of time leaves the process be. */
  request(body: Fields, limitMs: number): Promise<Answer> {
    const { failures } = this.#dialect;
    const { id, record } = this.#dialect.request(++this.#requests, body);
    return new Promise((resolve) => {
      let cancel: CancelTimer | undefined;
      const settle = (answer: Answer) => {
        cancel?.();
        this.#waiting.delete(id);
        resolve(answer);
      };
      this.#waiting.set(id, settle);
      if (limitMs > 0) {
        cancel = this.#clock.after(limitMs, () =>
          settle({ ok: false, error: failures.late(body), closed: false, late: true }),
        );
      }
      if (!this.send(record)) settle({ ok: false, error: failures.unreachable, closed: this.process.dead });
    });
  }

  respond(request: Fields, result: object): boolean {
    return this.send(this.#dialect.response(request, result));
  }

  /** Hands a record to the holder, as when it arrives. The tap sees it only then. */
  deliver(printed: Fields): void {
    const record = this.gate ? this.gate(printed) : printed;
    if (!record) return;
    if (!this.#dialect.isRequest(record)) this.holder?.onRecord(record);
    else if (!this.holder?.onRequest(record)) this.send(this.#dialect.refusal(record));
  }

  #read(line: string): void {
    const record = parseJson(line);
    if (!isFields(record)) return;
    this.#show(record);
    const answer = this.#dialect.answerIn(record);
    if (!answer) {
      this.deliver(record);
      return;
    }
    // An answer goes to the pending request and never to the holder. One that comes after its timeout is dropped.
    this.#waiting.get(answer.id)?.(
      answer.error === undefined
        ? { ok: true, result: fieldsOf(answer.result) }
        : { ok: false, error: answer.error || this.#dialect.failures.refused, closed: false },
    );
  }

  #closed(): void {
    for (const settle of this.#waiting.values()) {
      settle({ ok: false, error: this.#dialect.failures.stopped, closed: true });
    }
    this.#show();
    this.holder?.onClose();
  }

  /** An error in the tap, which only observes, must not stop a turn. */
  #show(record?: Fields): void {
    attempt(() => this.tap?.(record));
  }
}
