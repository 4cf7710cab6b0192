/** Follows the mouse during a talk, so that a look can show what the user pointed at. */

import type { Screen } from "../../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { PathPoint } from "./mouse-path.ts";

const TICK_MS = 33;
const KEEP_MS = 6000;
/** The trail ends after so long without a renewal, because its page has gone without a word. */
const RENEW_MS = 3 * 60_000;

export function createMouseTrail(clock: Clock, screen: Pick<Screen, "cursor">) {
  let points: PathPoint[] = [];
  let renewedAt = 0;
  let timer: CancelTimer | undefined;

  function stop(): void {
    timer?.();
    timer = undefined;
    points = [];
  }

  function renew(): void {
    renewedAt = clock.now();
    if (timer) return;
    points = [];
    const own = clock.every(TICK_MS, async () => {
      if (clock.now() - renewedAt > RENEW_MS) return stop();
      const at = await screen.cursor().catch(() => null);
      if (timer === own && at) add({ x: at.x, y: at.y, t: clock.now() });
    });
    timer = own;
  }

  function add(point: PathPoint): void {
    const last = points.at(-1);
    if (last?.x !== point.x || last.y !== point.y) points.push(point);
    const oldest = point.t - KEEP_MS;
    points = points.filter(({ t }) => t >= oldest);
  }

  return {
    renew,
    stop,
    since: (ms: number): PathPoint[] => points.filter(({ t }) => t >= clock.now() - ms),
  };
}
