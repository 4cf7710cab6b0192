import { openWith } from "../../../src/pages/dashboard/agents/conversation/conversation.fixture.ts";
import { renderMarkdown } from "../../../src/pages/dashboard/agents/turns/markdown/blocks.ts";
import {
  HOSTILE_ANSWERS,
  LONG_ANSWER,
} from "../../../src/pages/dashboard/agents/turns/markdown/samples.fixture.ts";
import { h } from "../../../src/pages/design/elements.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { exchange } from "../agents/records.ts";
import { paneView } from "../agents/view.ts";
import { frame, record, test } from "../harness.ts";

/** The time between two paints of a live answer. */
const USUAL_LIMIT_MS = 50;
const HOSTILE_LIMIT_MS = 2500;

test("drawing answers", async () => {
  await openWith(exchange("Why?", LONG_ANSWER));

  const usual = percentile(
    Array.from({ length: 40 }, () => timeToDraw(LONG_ANSWER)),
    0.5,
  );
  record({
    what: "A long answer with every kind of block, built and laid out",
    measured: ms(usual),
    against: `at the median, of ${USUAL_LIMIT_MS} ms`,
    holds: usual < USUAL_LIMIT_MS,
  });

  let slowest = { name: "", time: 0 };
  for (const [name, text] of HOSTILE_ANSWERS) {
    const time = timeToDraw(text);
    if (time > slowest.time) slowest = { name, time };
    await frame();
  }
  record({
    what: `The slowest of ${HOSTILE_ANSWERS.length} hostile answers, built and laid out`,
    measured: ms(slowest.time),
    against: `of ${HOSTILE_LIMIT_MS} ms (${slowest.name})`,
    holds: slowest.time < HOSTILE_LIMIT_MS,
  });
});

function timeToDraw(text: string): number {
  const began = performance.now();
  const block = h("div", { class: "agent-msg-text" }, renderMarkdown(text, "/w/shop"));
  paneView().column.append(block);
  block.getBoundingClientRect();
  const time = performance.now() - began;
  block.remove();
  return time;
}
