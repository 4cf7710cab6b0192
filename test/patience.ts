import { availableParallelism, loadavg } from "node:os";

/**
 * How long a test waits for any one thing before it gives up. A test that passes never waits this long, so the figure
 * is chosen for a computer under many times its full load. Limits of speed stand in the benches.
 */
export const PATIENCE_MS = 60_000;

/** How long one whole test may take. This only ends a test that hangs in something other than a waiting helper. */
export const LONGEST_TEST_MS = 600_000;

/**
 * The patience on a computer that isn't busy. The test command sets a shorter one when it runs only a few
 * files, since their developer waits for them.
 */
const AT_REST_MS = Number(process.env.TAMSEL_PATIENCE_MS) || PATIENCE_MS;

/**
 * The patience by the computer's present load. It is asked for again and again, since the load may grow while
 * a test waits.
 */
export function patienceNow(): number {
  const busyness = Math.max(1, loadavg()[0]! / availableParallelism());
  return Math.min(AT_REST_MS * busyness, PATIENCE_MS);
}
