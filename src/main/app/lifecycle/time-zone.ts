import { lstatSync } from "node:fs";
import type { Clock } from "../../base/clock.ts";
import { attempt } from "../../base/thrown.ts";

/** On Linux and on a Mac this names the computer's time zone. */
const ZONE_FILE = "/etc/localtime";
const LOOK_EVERY_MS = 30_000;

/**
 * Node reads the computer's time zone only once. But the app runs for weeks, and its user may travel. "At 4 pm"
 * would then still mean the clock of the place that they have left.
 */
export function followTimeZone(clock: Clock): void {
  // Whoever has set this variable wants that zone everywhere.
  if (process.env.TZ) return;
  let known = changedAt();
  clock.every(LOOK_EVERY_MS, () => {
    const now = changedAt();
    if (now === known) return;
    known = now;
    // Node reads the zone again whenever this variable changes, even from nothing to nothing.
    delete process.env.TZ;
  });
}

const changedAt = () => attempt(() => lstatSync(ZONE_FILE).ctimeMs);
