/** How soon a card is on the screen, and what panels cost. It runs on a display of its own, without the main window. */
import assert from "node:assert/strict";
import { setTimeout } from "node:timers/promises";
import { connectToX, type XConnection } from "../../src/platform/x11/connection.ts";
import { type Computer, withComputer } from "../app.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import { processorShare } from "./processor-time.ts";

const CARD_LIMIT_MS = 300;
/**
 * How much more the app may take with a panel than without one, in percent of a core. Processor time is
 * counted in steps of 10 ms, which is a quarter of a percent here.
 */
const REST_LIMIT_PERCENT = 0.5;
const SETTLE_MS = 10_000;
const WATCH_MS = 4000;
const ROUNDS = 5;
const CHILDREN_CHANGE = 0x80000;

export async function measure(): Promise<Figure[]> {
  const lack = lacksDisplay();
  if (lack) return [{ what: "notice cards", measured: "not measured", against: lack }];
  const display = await openOwnDisplay();
  const x = (await connectToX(display.env.DISPLAY))!;
  return withComputer((computer) => measureOn(computer, x), { env: display.env }).finally(display.close);
}

async function measureOn(computer: Computer, x: XConnection): Promise<Figure[]> {
  const { app } = await computer.open();
  const share = async () => {
    const { main, browser } = await processorShare(computer.dataDir, WATCH_MS);
    return main + browser;
  };
  // The median, because the app's own timers fall into some watches and not into others.
  const shareAtRest = async () => {
    await setTimeout(SETTLE_MS);
    const shares: number[] = [];
    for (let round = 0; round < ROUNDS; round++) shares.push(await share());
    return percentile(shares, 0.5);
  };
  const cardPages = () => app.host.pages.all().filter(({ kind }) => kind === "agent-notice");

  await app.notifications.chooseNotifications(false);
  await until(() => app.backend.status.current() === "ready");
  app.mainWindow.window()!.close();
  const without = await shareAtRest();
  assert.equal(cardPages().length, 0, "the app to compare with has no panel");
  await app.notifications.chooseNotifications(true);
  await setTimeout(SETTLE_MS);

  x.send((client) => client.ChangeWindowAttributes(x.root, { eventMask: CHILDREN_CHANGE }));
  // A panel is mapped with its first picture. Unlike the browser's own windows, it has no window manager.
  const panelEvent = (name: string) =>
    new Promise<void>((resolve) =>
      x.onEvent(
        (event) =>
          event.name === name && !("overrideRedirect" in event && !event.overrideRedirect) && resolve(),
      ),
    );
  async function timeToScreen(show: () => unknown): Promise<number> {
    const start = performance.now();
    show();
    await panelEvent("MapNotify");
    return performance.now() - start;
  }
  const nudge = () =>
    app.notifications.showAgentNudge({
      type: "agent_nudge",
      source: "tamsel",
      target_id: "tamsel:chat:a",
      reason: "finished",
    });

  const first = await timeToScreen(nudge);
  const living = await share();
  const second = await timeToScreen(nudge);
  await panelEvent("UnmapNotify");
  await panelEvent("UnmapNotify");
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await setTimeout(500);
    times.push(await timeToScreen(nudge));
    const gone = panelEvent("UnmapNotify");
    await setTimeout(2000);
    await Promise.all([gone, ...cardPages().map((page) => page.run("zpAgentNotice.dismiss()"))]);
  }

  app.notifications.showCard({ title: "A card that stays", body: "", tone: "none", lifeMs: 0 });
  const resting = await shareAtRest();
  const slowest = Math.max(first, ...times);
  return [
    {
      what: "from a nudge to its card's first frame on the screen, at the slowest",
      measured: ms(slowest),
      against: `under ${CARD_LIMIT_MS} ms; the first, with no turn before it, ${ms(first)}; a second beside it, which has to make its page, ${ms(second)}; later ones ${ms(percentile(times, 0.5))}`,
      holds: slowest < CARD_LIMIT_MS,
    },
    {
      what: "what a panel at rest on the screen and a hidden one add to the app",
      measured: `${(resting - without).toFixed(2)} % of a core`,
      against: `under ${REST_LIMIT_PERCENT} %; ${resting.toFixed(2)} % with them, ${without.toFixed(2)} % without; ${living.toFixed(1)} % while a card's line runs`,
      holds: resting - without < REST_LIMIT_PERCENT,
    },
  ];
}
