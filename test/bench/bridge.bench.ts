import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BUILD } from "../../scripts/build.ts";
import { hostOs } from "../../src/base/system.ts";
import { startApp } from "../../src/core/app.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const CALLS = 500;

export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
  const env = { ...process.env, ZP_USER_DATA_DIR: folder, TAMSEL_LOG_DIR: folder, TAMSEL_HEADLESS: "1" };
  const app = (await startApp({ os: hostOs(), env, version: "0", buildFolder: BUILD, outside: false }))!;
  const page = app.mainWindow.dashboard()!;
  if (page.isLoading()) await new Promise<void>((resolve) => page.onLoaded(resolve));
  // The first calls compete with all that a browser does in its first second.
  await bridgeCalls(page);
  const bridge = percentile(await bridgeCalls(page), 0.5);
  const bare = percentile(await bareCalls(page), 0.5);
  await app.desktop.close();
  rmSync(folder, { recursive: true, force: true });
  return [
    {
      what: "bridge call there and back",
      measured: ms(bridge),
      against: `${(bridge / bare).toFixed(2)} x a bare word to the page`,
    },
  ];
}

/** One after the other, as a page makes them. */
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

/** The least that any word between this process and the page can take. */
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
