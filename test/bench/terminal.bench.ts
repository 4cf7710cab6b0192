import { withApp } from "../app.ts";
import { visitAgents } from "../journeys/visitor.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const SCREEN = ".xterm-rows";
const FLOOD = "yes 'a line of a build log, some sixty characters from end to end' | head -c 50000000";
/** From here on a person feels that the window hangs. */
const LIMIT_MS = 200;

export function measure(): Promise<Figure[]> {
  return withApp(async (open) => {
    const visitor = await visitAgents(open);
    const { page } = visitor;
    await visitor.use("#agentCrumbTerminal");
    await visitor.sees(".agent-shell-screen textarea:focus");
    await visitor.type(`${FLOOD}; echo; echo over$((6*7))\n`);

    const start = performance.now();
    const waits: number[] = [];
    // One round is what a click needs: a word to the page, one to the main process and back, and a frame.
    const round = `zpDash.getVersion().then(() => new Promise(requestAnimationFrame))
      .then(() => document.querySelector("${SCREEN}").textContent.includes("over42"))`;
    for (let isOver: unknown = false; !isOver; ) {
      const asked = performance.now();
      isOver = await page.run(round);
      waits.push(performance.now() - asked);
    }
    const longest = Math.max(...waits);
    return [
      {
        what: "longest wait for the window while a terminal prints 50 MB",
        measured: ms(longest),
        against: `at most ${LIMIT_MS} ms; usually ${ms(percentile(waits, 0.5))}, for ${ms(performance.now() - start)}`,
        holds: longest <= LIMIT_MS,
      },
    ];
  });
}
