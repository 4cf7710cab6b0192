/**
 * Runs in the place of the app's entry, opens Home again and again, and prints what that took. The app has a process of
 * its own, because starting a program blocks for longer the more memory the process holds.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { pathToFileURL } from "node:url";
import type { App } from "../../src/main/app/app.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { until } from "../until.ts";

export interface HomeTimes {
  first: number;
  times: number[];
  stall: number;
  changes: number;
}

const OPENINGS = 7;
const { paths, counted }: { paths: string[]; counted: string } = JSON.parse(process.env.HOME_BENCH!);

/** Returns the time from the click on Home to the frame after its figures have come. */
const OPEN_HOME = (repoPaths: string[]) => `(async () => {
  const frame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  const began = performance.now();
  document.querySelector(".rail [data-view=today]").click();
  // The answers come in order, so Home has its own by the time that this one is there.
  await zpAgent.usageSummary({ repoPaths: ${JSON.stringify(repoPaths)} });
  await frame();
  return performance.now() - began;
})()`;

const CHANGES_WHILE_HIDDEN = `(async () => {
  document.querySelector(".rail [data-view=agents]").click();
  let changes = 0;
  const watch = { subtree: true, childList: true, attributes: true, characterData: true };
  new MutationObserver((seen) => (changes += seen.length)).observe(document.querySelector(".home"), watch);
  for (let times = 0; times < 30; times++) {
    dispatchEvent(new Event("tamsel:agents-home"));
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  return changes + document.querySelector(".home").getAnimations({ subtree: true }).length;
})()`;

const main: { running: Promise<App> } = await import(pathToFileURL(process.argv[2]!).href);
const app = await main.running;
const loaded = () => new Promise<Page>((resolve) => app.host.pages.onLoaded(resolve));
const page = await loaded();
const spaces = paths.map((path, number) => ({ id: `space-${number}`, path }));
await page.run(`document.querySelector(".rail [data-view=agents]").click()`);
await until(() => page.run(`localStorage.getItem("tamsel_agent_spaces")`));
await page.run(`localStorage.setItem("tamsel_agent_spaces", ${JSON.stringify(JSON.stringify(spaces))})`);
// A higher revision makes this list win over the copy on disk.
await page.run(`localStorage.setItem("tamsel_kept_revisions", '{"tamsel_agent_spaces": 99}')`);
page.reload();
await loaded();
await until(() => page.run(`document.querySelector("[data-space-id=space-0]") !== null`));
await Promise.all(
  paths.map((repoPath) => page.run(`zpAgent.chatList(${JSON.stringify({ repoPath })}).then(() => 0)`)),
);

const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
const first = (await page.run(OPEN_HOME(paths))) as number;
await until(() => page.run(`document.querySelector(".home-figure")?.textContent === "${counted}"`));
const times: number[] = [];
for (let opening = 0; opening < OPENINGS; opening++) {
  await page.run(`document.querySelector(".rail [data-view=agents]").click()`);
  times.push((await page.run(OPEN_HOME(paths))) as number);
}
await until(() => page.run(`document.querySelector(".home-login") !== null`), "the usage windows");
delay.disable();
const changes = (await page.run(CHANGES_WHILE_HIDDEN)) as number;

const measured: HomeTimes = { first, times, stall: delay.max / 1e6, changes };
console.log(`measured ${JSON.stringify(measured)}`);
app.quit.quitWithoutAsking();
