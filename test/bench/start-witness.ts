/**
 * Runs in the place of the app's entry, and plays a person who clicks on Agents the moment that there is something to
 * see. It prints when things happened, by the wall clock as the page read it, so that looking costs no time.
 */
import { pathToFileURL } from "node:url";
import type { App } from "../../src/main/app/app.ts";
import type { Page, Point } from "../../src/platform/desktop.ts";

export interface Moments {
  clicked: number;
  /** The Agents view shows its lists and the last chat. A window opens on Home, so this proves the click too. */
  filled: number;
}

/** The entry of a copy of the app that has an empty page for a dashboard, to run in place of the real one. */
const emptyApp = process.env.EMPTY_APP;

const WATCH = `(async () => {
  const now = () => performance.timeOrigin + performance.now();
  const frame = () => new Promise(requestAnimationFrame);
  const isSeen = (selector) => document.querySelector(selector)?.checkVisibility();
  await new Promise((painted) => new PerformanceObserver((list) => {
    if (list.getEntriesByName("first-contentful-paint").length > 0) painted();
  }).observe({ type: "paint", buffered: true }));

  window.moments = (async () => {
    const clicked = await new Promise((resolve) => addEventListener("click", () => resolve(now()), true));
    const isFilled = () => isSeen("[data-chat-id][aria-current]") && isSeen(".agent-question");
    while (${!emptyApp} && !isFilled()) await frame();
    await new Promise((drawn) => setTimeout(drawn));
    return { clicked, filled: now() };
  })();
  const { x, y, width, height } = document.querySelector(".rail [data-view=agents]").getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
})()`;

const main: { running: Promise<App> } = await import(pathToFileURL(emptyApp ?? process.argv[2]!).href);
const app = await main.running;
const page = await new Promise<Page>((resolve) => app.host.pages.onLoaded(resolve));
await page.debugger.attach("1.3");
const button = (await page.run(WATCH)) as Point;
for (const type of ["mousePressed", "mouseReleased"])
  void page.debugger.send("Input.dispatchMouseEvent", { type, ...button, button: "left", clickCount: 1 });
console.log(`moments ${JSON.stringify(await page.run("moments"))}`);
app.quit.quitWithoutAsking();
