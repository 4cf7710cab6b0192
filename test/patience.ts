/**
 * How long a test waits for any one thing before it gives up. A test that passes never waits this long, so the figure
 * is chosen for a computer under many times its full load. Limits of speed stand in the benches. The test command names
 * a shorter one for a few files, whose developer waits for them.
 */
export const PATIENCE_MS = Number(process.env.TAMSEL_PATIENCE_MS) || 60_000;

/** How long one whole test may take. This only ends a test that hangs in something other than a waiting helper. */
export const LONGEST_TEST_MS = 600_000;
