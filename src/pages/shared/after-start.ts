/** How long a page's start has the processor to itself. */
const START_MS = 1000;

/** For what a page's start would otherwise begin at once, though it starts programs and nobody waits for it yet. */
export function afterStart(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, START_MS));
}
