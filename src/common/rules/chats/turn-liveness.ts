/**
 * Finds a working line whose turn is over. The line ends with the turn's last event, and would run on for
 * ever if that one event were missed.
 */

/** More than a poll's round trip: one that was answered just before a turn began may arrive after its start. */
export const STALE_GRACE_MS = 5000;

export interface Liveness {
  live: { startedAt?: number; lastEventAt?: number } | null | undefined;
  /** What the main process said. Only a clear no counts. */
  busy: boolean | undefined;
  /** This window's own send has not returned yet, and will end the line when it does. */
  sendingHere: boolean;
  now: number;
}

export function livePaneIsStale({ live, busy, sendingHere, now }: Liveness): boolean {
  if (!live || busy !== false || sendingHere) return false;
  return now - Math.max(live.startedAt || 0, live.lastEventAt || 0) >= STALE_GRACE_MS;
}
