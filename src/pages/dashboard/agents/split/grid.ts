/** Where the panes stand. The sheet has the same gap and the same least height. */

const PANE_MIN_WIDTH = 340;
const PANE_MIN_HEIGHT = 300;
export const GAP = 8;

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** `areaWidth` includes the gap around the panes. The last pane spans the rest of its row, so that no row has a hole. */
export function splitGrid(
  count: number,
  areaWidth: number,
): { cols: number; rows: number; lastSpan: number } {
  const fitting = Math.floor((areaWidth - GAP) / (PANE_MIN_WIDTH + GAP));
  const cols = Math.max(1, Math.min(fitting, count === 4 ? 2 : count));
  return { cols, rows: Math.ceil(count / cols), lastSpan: cols - ((count - 1) % cols) };
}

/** The box of the last of `count` panes. */
export function lastSlot(count: number, area: { clientWidth: number; clientHeight: number }): Box {
  const { cols, rows, lastSpan } = splitGrid(count, area.clientWidth);
  const column = (area.clientWidth - GAP) / cols;
  const row = Math.max(PANE_MIN_HEIGHT + GAP, (area.clientHeight - GAP) / rows);
  return {
    left: GAP + (cols - lastSpan) * column,
    top: GAP + (rows - 1) * row,
    width: lastSpan * column - GAP,
    height: row - GAP,
  };
}
