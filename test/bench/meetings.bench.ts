/** A meeting of three hours in the whole app: from the click in the list, through the backend, to the transcript. */
import { accountFolder } from "../../src/main/backend/index.ts";
import { openMeetingStore } from "../../stand-ins/backend/meetings/store.ts";
import { withComputer } from "../app.ts";
import { visit } from "../journeys/visitor.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const LINES = 5000;
const LINE_MS = 2160;
const OPENINGS = 7;

export function measure(): Promise<Figure[]> {
  return withComputer(
    async (computer) => {
      const open = await computer.open();
      const { account, features } = open.app.host;
      await until(() => features().meetings && features().dictation, "meetings are offered");
      const [long, short] = record(accountFolder(computer.dataDir, account.currentUser()));
      const { page, use, sees } = await visit(await open.dashboard());
      await use(".rail [data-view=meetings]");
      await sees(`[data-meeting-id="${short}"]`);
      await use("[data-value=transcript]");

      const times: number[] = [];
      const whole: number[] = [];
      for (let round = 0; round < OPENINGS; round++) {
        await page.run(openAndTime(short, 1));
        const [begun, done] = (await page.run(openAndTime(long, LINES))) as [number, number];
        times.push(begun);
        whole.push(done);
      }
      const rate = Number(await page.run(SCROLL));
      const median = percentile(times, 0.5);
      return [
        {
          what: `Opening a meeting of three hours (${LINES.toLocaleString("en-US")} lines)`,
          measured: ms(median),
          against: `limit 300 ms; with its last line ${ms(percentile(whole, 0.5))}`,
          holds: median <= 300,
        },
        {
          what: "Frames a second, scrolling its transcript",
          measured: rate.toFixed(1),
          against: "60",
          holds: rate >= 59,
        },
      ];
    },
    { dictation: true },
  );
}

function record(folder: string): [long: string, short: string] {
  const store = openMeetingStore(folder);
  const lines = (count: number) =>
    Array.from({ length: count }, (_, at) => ({
      t_start_ms: at * LINE_MS,
      t_end_ms: at * LINE_MS + LINE_MS * 0.8,
      // Three voices, each with a few lines in a row.
      track: Math.floor(at / 3) % 3 === 0 ? "mic" : "sys",
      speaker: `Speaker ${Math.floor(at / 3) % 3}`,
      text: `This is line ${at}, about as long as what people say before they take a breath.`,
    }));
  const ids = [LINES, 1].map((count) => {
    const id = store.begin({ title: `${count} lines`, status: "ready" });
    store.change(id, { duration_ms: count * LINE_MS });
    store.addLines(id, lines(count));
    return id;
  });
  store.close();
  return ids as [string, string];
}

/** From the click until the frame after the first turn can be read, and after the last one can be scrolled to. */
const openAndTime = (id: string, lines: number) => `(async () => {
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  const title = document.querySelector(".meeting-title");
  const last = () => document.querySelector(".meeting-turns > :last-child")?.textContent ?? "";
  const start = performance.now();
  document.querySelector('[data-meeting-id="${id}"]').click();
  while (title.value !== "${lines} lines") await frame();
  await frame();
  const begun = performance.now() - start;
  while (!last().includes("line ${lines - 1},")) await frame();
  return [begun, performance.now() - start];
})()`;

const SCROLL = `(async () => {
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  const column = document.querySelector(".meeting-scroll");
  const start = await frame();
  let frames = 0;
  let now = start;
  while (now - start < 3000) {
    column.scrollTop += 120;
    now = await frame();
    frames++;
  }
  return frames / ((now - start) / 1000);
})()`;
