import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";

const LONGEST_WAIT_MS = 5000;

/**
 * Where the commands of a turn run, for a CLI that asks about a command without naming its folder. That stands only in its
 * news of the call, which comes before the request or right after it.
 */
export class CallFolders {
  readonly #clock: Clock;
  /** Of two calls of one answer that have the same id, both. */
  readonly #inputs = new Map<unknown, Fields[]>();
  readonly #searches = new Set<(isOver?: boolean) => void>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  hear({ toolCallId, rawInput, status }: Fields): void {
    const input = fieldsOf(rawInput);
    // Its id may come again, for another command.
    if (status === "completed" || status === "failed") this.#inputs.delete(toolCallId);
    // At first it names no command, and only the chat's folder.
    else if (input.command) this.#note(toolCallId, input);
    for (const look of [...this.#searches]) look();
  }

  #note(toolCallId: unknown, input: Fields): void {
    const before = this.#inputs.get(toolCallId) ?? [];
    const isKnown = before.some(
      ({ command, workdir }) => command === input.command && workdir === input.workdir,
    );
    if (!isKnown) this.#inputs.set(toolCallId, [...before, input]);
  }

  /** Relative to the chat's folder, and empty for that itself. Undefined when nobody tells, or two calls differ in it. */
  of({ toolCallId, rawInput }: Fields): Promise<string | undefined> {
    return new Promise((resolve) => {
      const look = (isOver = false) => {
        const { command } = fieldsOf(rawInput);
        const inputs = (this.#inputs.get(toolCallId) ?? []).filter((input) => input.command === command);
        const folders = new Set(inputs.map(({ workdir }) => textOf(workdir)));
        if (folders.size === 0 && !isOver) return;
        cancel();
        this.#searches.delete(look);
        resolve(folders.size === 1 ? [...folders][0] : undefined);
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
