/** A window that nobody sees paints nothing. */
const PAINT_PATIENCE_MS = 500;

/** For the code that most of the page needs, but not its first picture. */
export function afterFirstPaint(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, PAINT_PATIENCE_MS);
  });
}

/** How long a page's start has the processor to itself. */
const START_MS = 1000;

/** For what a page's start would otherwise begin at once, though it starts programs and nobody waits for it yet. */
export function afterStart(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, START_MS));
}
