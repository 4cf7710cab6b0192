/** A row that stays the same node keeps what the reader did in it: a selection, the focus, a press half made. */

import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";

interface Kept {
  sources: readonly unknown[];
  row: HTMLElement;
}

/** Names a message's row. A message of the user's has the same key on its way and once it is saved. */
export function rowKeyOf(message: ChatMessage): string {
  return (message.role === "user" && message.sendId) || message.id;
}

/** The rows of one draw, each taken from the draw before when it would come out the same. */
export class KeptRows {
  readonly #rows = new Map<string, Kept>();
  #earlier: ReadonlyMap<string, Kept> | undefined;

  constructor(earlier?: KeptRows) {
    this.#earlier = earlier ? earlier.#rows : undefined;
    // Dropped once the draw is over, or a finished turn would hold on to all rows of its work.
    queueMicrotask(() => {
      this.#earlier = undefined;
    });
  }

  /** `sources` is all that the row's look depends on. */
  keep(key: string, sources: readonly unknown[], build: () => HTMLElement): HTMLElement {
    const earlier = this.#rows.has(key) ? undefined : this.#earlier?.get(key);
    const row = earlier && sameItems(earlier.sources, sources) ? earlier.row : build();
    if (row !== earlier?.row) row.dataset.rowKey = key;
    this.#rows.set(key, { sources, row });
    return row;
  }

  get(key: string): HTMLElement | undefined {
    return this.#rows.get(key)?.row;
  }
}

export function sameItems(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((item, index) => item === other[index]);
}

/** Makes `rows` the children of `host` without touching those that are in place. */
export function placeRows(host: HTMLElement, rows: readonly HTMLElement[]): void {
  const wanted = new Set<Element>(rows);
  for (const child of [...host.children]) if (!wanted.has(child)) child.remove();
  let next = host.firstElementChild;
  for (const row of rows) {
    if (row === next) next = row.nextElementSibling;
    else host.insertBefore(row, next);
  }
}
