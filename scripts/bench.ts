/** Measures what a person would feel. Every figure stands beside one of the same run that it can be compared with. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type App, startApp } from "../src/core/app.ts";
import { hostOs } from "../src/core/data-dir.ts";
import type { Page } from "../src/platform/desktop.ts";
import { BUILD, build } from "./build.ts";

const CALLS = 500;

async function openApp(folder: string): Promise<App> {
  const env = { ...process.env, ZP_USER_DATA_DIR: folder, TAMSEL_LOG_DIR: folder, TAMSEL_HEADLESS: "1" };
  const app = await startApp({ os: hostOs(), env, version: "0", buildFolder: BUILD, outside: false });
  return app!;
}

function middle(times: number[]): { median: number; late: number } {
  const sorted = times.toSorted((one, other) => one - other);
  return { median: sorted[Math.floor(sorted.length / 2)]!, late: sorted[Math.floor(sorted.length * 0.95)]! };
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

await build();
const folder = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
const started = performance.now();
const app = await openApp(folder);
const page = app.mainWindow.dashboard()!;
if (page.isLoading()) await new Promise<void>((resolve) => page.onLoaded(resolve));
const ready = performance.now() - started;

// The first calls compete with all that a browser does in its first second.
await bridgeCalls(page);
const bridge = middle(await bridgeCalls(page));
const bare = middle(await bareCalls(page));
await app.desktop.close();
rmSync(folder, { recursive: true, force: true });

const figure = (value: number) => value.toFixed(2);
console.table({
  [`bridge call there and back (${CALLS} in a row)`]: {
    "median ms": figure(bridge.median),
    "95th ms": figure(bridge.late),
    against: `${figure(bridge.median / bare.median)} x a bare word to the page`,
  },
  "start to loaded dashboard, without a display": { "median ms": figure(ready), "95th ms": "", against: "" },
});
process.exit(0);
