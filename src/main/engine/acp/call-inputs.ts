import { type Fields, fieldsOf, jsonOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";

const LONGEST_WAIT_MS = 5000;

/**
 * What the calls of a turn were given, for a CLI that asks about a command without naming its folder, and about most other
 * tools without a word on what they are to do. That stands only in its news of the call, which comes before the request or
 * right after it.
 */
export class CallInputs {
  readonly #clock: Clock;
  /** By call id. If two calls of one answer have the same id, this holds the inputs of both. */
  readonly #inputs = new Map<unknown, Fields[]>();
  readonly #searches = new Set<(isOver?: boolean) => void>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  hear({ toolCallId, rawInput, status }: Fields): void {
    // The same id may come again, for another call.
    if (status === "completed" || status === "failed") this.#inputs.delete(toolCallId);
    // The first news of a call has none of its input, or only the chat's folder.
    else if (rawInput && status !== "pending") this.#note(toolCallId, fieldsOf(rawInput));
    for (const look of [...this.#searches]) look();
  }

  #note(toolCallId: unknown, input: Fields): void {
    const before = this.#inputs.get(toolCallId) ?? [];
    const isKnown = before.some((known) => jsonOf(known) === jsonOf(input));
    if (!isKnown) this.#inputs.set(toolCallId, [...before, input]);
  }

  /** What this call was given. Undefined if nobody tells, or if two calls with this id differ in it. */
  of({ toolCallId, rawInput }: Fields): Promise<Fields | undefined> {
    return new Promise((resolve) => {
      const look = (isOver = false) => {
        const { command } = fieldsOf(rawInput);
        const inputs = (this.#inputs.get(toolCallId) ?? []).filter((input) => input.command === command);
        if (inputs.length === 0 && !isOver) return;
        cancel();
        this.#searches.delete(look);
        resolve(inputs.length === 1 ? inputs[0] : undefined);
      };
      const cancel = this.#clock.after(LONGEST_WAIT_MS, () => look(true));
      this.#searches.add(look);
      look();
    });
  }

  endSearches(): void {
    for (const look of [...this.#searches]) look(true);
  }
}
