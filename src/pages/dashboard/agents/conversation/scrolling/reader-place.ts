/** The browser keeps a reader's line still only while its node stays. Draws replace nodes, so the line is found again here. */
import type { PaneView } from "../pane-view.ts";

/** A row, and its top on screen before a draw. */
export interface PlacedRow {
  row: HTMLElement;
  top: number;
}

/** Enough of a text's beginning to know it again. */
const OPENING_CHARS = 32;

export function placed(row: HTMLElement): PlacedRow {
  return { row, top: row.getBoundingClientRect().top };
}

/** The rows on screen from the top down. */
export function rowsInView({ scroller, column }: PaneView): PlacedRow[] {
  const { top, bottom } = scroller.getBoundingClientRect();
  const within = (parent: Element): PlacedRow[] => {
    const rows = parent.children as HTMLCollectionOf<HTMLElement>;
    const found: PlacedRow[] = [];
    for (let index = firstBelow(rows, top); index < rows.length; index++) {
      const next = placed(rows[index]!);
      if (next.top >= bottom) break;
      if (next.row.matches(".agent-turn, .agent-tool-run")) found.push(...within(next.row));
      else if (!next.row.matches(".agent-older-history, .agent-turn-folding, [hidden]")) found.push(next);
    }
    return found;
  };
  return within(column);
}

/** What stands for a row after a draw: itself, its message drawn anew, or the saved copy of its streamed words. */
export function successorOf(row: HTMLElement, column: HTMLElement): HTMLElement | undefined {
  if (row.isConnected) return row;
  const { rowKey = "" } = row.dataset;
  const redrawn = column.querySelector<HTMLElement>(`[data-row-key="${CSS.escape(rowKey)}"]`);
  if (redrawn) return redrawn;

  const opening =
    row.matches(".agent-note") && row.firstElementChild?.textContent.trim().slice(0, OPENING_CHARS);
  if (!opening) return undefined;
  const texts = [...column.querySelectorAll<HTMLElement>(".agent-msg-text")];
  return texts.findLast((text) => text.firstElementChild?.textContent.trim().startsWith(opening));
}

function firstBelow(rows: HTMLCollectionOf<HTMLElement>, edge: number): number {
  let [low, high] = [0, rows.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const row = rows[middle]!;
    if (row.hidden || row.getBoundingClientRect().bottom > edge) high = middle;
    else low = middle + 1;
  }
  return low;
}
