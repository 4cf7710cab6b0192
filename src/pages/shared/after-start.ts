/** A hidden window never paints. There the first paint is waited for no longer than this. */
const PAINT_PATIENCE_MS = 500;

/** For code that most of the page needs, but that its first picture doesn't. */
export function afterFirstPaint(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, PAINT_PATIENCE_MS);
  });
}

/** How long a page's start has the processor to itself. */
const START_MS = 1000;

/** For work that a page would begin at its start, though it starts programs and nobody waits for it yet. */
export function afterStart(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, START_MS));
}
