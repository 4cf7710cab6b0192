/** How long a page's start has the processor to itself. */
const START_MS = 1000;

/** Resolves once the page has had time to show itself. What starts programs that nobody waits for comes after it. */
export const afterStart = new Promise<void>((resolve) => setTimeout(resolve, START_MS));
