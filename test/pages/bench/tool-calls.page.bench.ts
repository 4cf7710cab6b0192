/** An agent that calls one tool after the other, as one in a loop does. */
import { ask, openWith } from "../../../src/pages/dashboard/agents/conversation/conversation.fixture.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { tool } from "../agents/records.ts";
import { frame, record, test } from "../harness.ts";

const CALLS = 3000;
const CALLS_A_SECOND = 500;
const LIMIT_MS = 100;

test("a turn of thousands of tool calls in a few seconds", async () => {
  const turn = await ask(await openWith([]));
  const waits: number[] = [];
  const started = performance.now();
  let made = 0;
  while (made < CALLS) {
    // Calls that fall due while the page is busy wait and then come together, like those of another process.
    const due = Math.min(CALLS, Math.ceil(((performance.now() - started) / 1000) * CALLS_A_SECOND));
    for (; made < due; made++) turn.save(tool("Bash", `make part-${made}`));
    const asked = performance.now();
    await new Promise((answer) => setTimeout(answer));
    waits.push(performance.now() - asked);
  }
  await frame();
  const seconds = ((performance.now() - started) / 1000).toFixed(1);
  const longest = Math.max(...waits);
  record({
    what: `Longest wait for the window during ${CALLS} tool calls`,
    measured: ms(longest),
    against: `limit ${LIMIT_MS} ms; done in ${seconds} s, 99 of 100 waits under ${ms(percentile(waits, 0.99))}`,
    holds: longest <= LIMIT_MS,
  });
});
