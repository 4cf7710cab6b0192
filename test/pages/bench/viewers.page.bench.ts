import {
  find,
  openChangedShop,
  turnFile,
} from "../../../src/pages/dashboard/agents/outputs/outputs.fixture.ts";
import { click, control, openShop } from "../../../src/pages/dashboard/agents/preview/column.fixture.ts";
import { openFile } from "../../../src/pages/dashboard/agents/viewers/viewers.fixture.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { frame, record, test, until } from "../harness.ts";

const OPEN_LIMIT_MS = 200;
/** One frame at 60 a second, and the clock's coarseness. */
const FRAME_LIMIT_MS = 17.5;

test("a diff of 5,000 lines", async () => {
  const lines = Array.from(
    { length: 5000 },
    (_, at) => `${"+-"[at % 2]}export const price${at} = total("net", ${at});`,
  );
  await openChangedShop([
    [
      turnFile("prices.ts", {
        diff: `@@ -1,2500 +1,2500 @@\n${lines.join("\n")}`,
        added: 2500,
        removed: 2500,
      }),
    ],
  ]);
  await click("Open diff");
  await until(() => find(".agent-diff-body button"));
  const began = performance.now();
  control("Show changes").click();
  await frame();
  await frame();
  const took = performance.now() - began;
  const holds = took <= OPEN_LIMIT_MS && find(".agent-diff-body .agent-line") !== null;
  record({
    what: "a diff of 5,000 lines opens",
    measured: ms(took),
    against: `at most ${OPEN_LIMIT_MS} ms`,
    holds,
  });
});

test("a CSV of 100,000 rows", async () => {
  await openShop();
  const rows = Array.from(
    { length: 100_000 },
    (_, at) => `${at},Customer ${at},Bern,2026-01-05,${at * 3}.50,paid,card,none\n`,
  );
  await openFile("orders.csv", { content: rows.join("") });
  const area = find(".agent-viewer");
  const frames: number[] = [];
  for (let step = 0; step < 180; step++) {
    const began = performance.now();
    area.scrollTop = 1_500_000 + step * 150;
    await frame();
    frames.push(performance.now() - began);
  }
  const usual = percentile(frames, 0.5);
  record({
    what: "a frame while a CSV of 100,000 rows scrolls",
    measured: ms(usual),
    against: `60 a second; the slowest twentieth from ${ms(percentile(frames, 0.95))}`,
    holds: usual <= FRAME_LIMIT_MS,
  });
});
