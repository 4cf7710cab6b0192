import type { Page } from "../../src/platform/desktop.ts";
import { withApp } from "../app.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const CALLS = 500;

export async function measure(): Promise<Figure[]> {
  const { bridge, bare } = await withApp(async ({ dashboard }) => {
    const page = await dashboard();
    // The first calls compete with all that a browser does in its first second.
    await bridgeCalls(page);
    return { bridge: percentile(await bridgeCalls(page), 0.5), bare: percentile(await bareCalls(page), 0.5) };
  });
  return [
    {
      what: "bridge call there and back",
      measured: ms(bridge),
      against: `${(bridge / bare).toFixed(2)} x a bare word to the page`,
    },
  ];
}

/** The times of calls that the page makes one after the other. */
async function bridgeCalls(page: Page): Promise<number[]> {
  return (await page.run(`(async () => {
    const times = [];
    for (let call = 0; call < ${CALLS}; call++) {
      const start = performance.now();
      await zpDash.getVersion();
      times.push(performance.now() - start);
    }
    return times;
  })()`)) as number[];
}

/** The times of the simplest calls to the page. No word between this process and the page can take less. */
async function bareCalls(page: Page): Promise<number[]> {
  const times: number[] = [];
  await page.debugger.attach("1.3");
  for (let call = 0; call < CALLS; call++) {
    const start = performance.now();
    await page.debugger.send("Runtime.evaluate", { expression: "1" });
    times.push(performance.now() - start);
  }
  return times;
}
