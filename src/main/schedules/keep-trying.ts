import type { Clock } from "../base/clock.ts";
import { sleep } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";

const AGAIN_MS = 15_000;

interface Attempts {
  clock: Clock;
  report: ReportError;
  isOver(): boolean;
}

/** Saves a run's outcome, which a full disk must not lose. Answers undefined if the app closes first. */
export async function keepTrying<Answer>(
  { clock, report, isOver }: Attempts,
  work: () => Answer,
): Promise<Answer | undefined> {
  for (let isFirst = true; !isOver(); isFirst = false) {
    try {
      return work();
    } catch (error) {
      if (isFirst) report("run-outcome", error);
      await sleep(clock, AGAIN_MS);
    }
  }
  return undefined;
}
