import type { MeetingTurn } from "./transcript.ts";

export interface Stretch {
  label: string;
  /** As parts of the whole recording, from 0 to 1. */
  from: number;
  to: number;
}

/** Where each turn lies on the player's line. Later turns begin where an overlapping earlier one ends. */
export function turnStretches(
  turns: readonly Pick<MeetingTurn, "label" | "start" | "end">[],
  totalMs: number,
): Stretch[] {
  if (!(totalMs > 0)) return [];
  let cursor = 0;
  return turns.flatMap(({ label, start, end }) => {
    const from = Math.max(cursor, Math.min(totalMs, start));
    const to = Math.max(from, Math.min(totalMs, end));
    cursor = to;
    return to > from ? [{ label, from: from / totalMs, to: to / totalMs }] : [];
  });
}
