import { setTimeout } from "node:timers/promises";
import { patienceNow } from "./patience.ts";

/** Returns what `look` finds, as soon as that is something. A look that throws has found nothing yet. */
export async function until<Found>(
  look: () => Found | Promise<Found>,
  what = String(look),
): Promise<NonNullable<Found>> {
  let cause: unknown;
  for (const start = performance.now(); performance.now() - start < patienceNow(); await setTimeout(10)) {
    try {
      const found = await look();
      if (found) return found;
    } catch (error) {
      cause = error;
    }
  }
  throw new Error(`It never happened: ${what}`, { cause });
}
