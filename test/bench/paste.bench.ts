/**
 * What a long paste costs. Most of that is its way to the main process, so it is measured in the running app.
 */
import { withApp } from "../app.ts";
import { visitAgents } from "../journeys/visitor.ts";
import { type Figure, ms } from "./figures.ts";

/** Up to here an answer seems immediate. */
const LIMIT_MS = 100;

/** Answers the times between the frames, from the paste until it is saved and can be sent. */
const PASTE = `(async () => {
  const frame = () => new Promise(requestAnimationFrame);
  const box = document.getElementById("agentComposerInput");
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "GET /cart 200 | 12 ms | the totals were worked out\\n".repeat(103_000));
  await frame();
  const times = [performance.now()];
  box.dispatchEvent(new ClipboardEvent("paste", { clipboardData, cancelable: true }));
  do {
    await frame();
    times.push(performance.now());
  } while (document.getElementById("agentSendBtn").disabled);
  if (box.value !== "[Pasted text #1 +103000 lines] ") throw new Error("The paste did not become a token.");
  return times.slice(1).map((time, at) => time - times[at]);
})()`;

export function measure(): Promise<Figure[]> {
  return withApp(async (open) => {
    const { page } = await visitAgents(open);
    const gaps = (await page.run(PASTE)) as number[];
    const longest = Math.max(...gaps);
    return [
      {
        what: "the longest pause between a paste of 5 MB and its being saved",
        measured: ms(longest),
        against: `of ${LIMIT_MS} ms; token after ${ms(gaps[0]!)}, saved after ${ms(gaps.reduce((sum, gap) => sum + gap))}`,
        holds: longest < LIMIT_MS,
      },
    ];
  });
}
