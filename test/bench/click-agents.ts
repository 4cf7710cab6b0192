/** A person who clicks on Agents the moment that there is something to see. */
import type { Page, Point } from "../../src/platform/desktop.ts";

/** Times by the wall clock. The page itself reads it, so that watching the page adds nothing. */
export interface Moments {
  clicked: number;
  /** The Agents view shows its lists and the last chat. A window opens on Home, so this proves the click too. */
  filled: number;
}

const WATCH = (isEmpty: boolean) => `(async () => {
  const now = () => performance.timeOrigin + performance.now();
  const frame = () => new Promise(requestAnimationFrame);
  const isSeen = (selector) => document.querySelector(selector)?.checkVisibility();
  await new Promise((painted) => new PerformanceObserver((list) => {
    if (list.getEntriesByName("first-contentful-paint").length > 0) painted();
  }).observe({ type: "paint", buffered: true }));

  window.moments = (async () => {
    const clicked = await new Promise((resolve) => addEventListener("click", () => resolve(now()), true));
    const isFilled = () => isSeen("[data-chat-id][aria-current]") && isSeen(".agent-question");
    while (${!isEmpty} && !isFilled()) await frame();
    await new Promise((drawn) => setTimeout(drawn));
    return { clicked, filled: now() };
  })();
  const { x, y, width, height } = document.querySelector(".rail [data-view=agents]").getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
})()`;

/** An `isEmpty` dashboard has the button and nothing behind it. */
export async function clickAgents(page: Page, { isEmpty = false } = {}): Promise<Moments> {
  await page.debugger.attach("1.3");
  const button = (await page.run(WATCH(isEmpty))) as Point;
  for (const type of ["mousePressed", "mouseReleased"])
    void page.debugger.send("Input.dispatchMouseEvent", { type, ...button, button: "left", clickCount: 1 });
  return (await page.run("moments")) as Moments;
}
