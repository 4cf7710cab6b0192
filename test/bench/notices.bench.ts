/** How soon a card is on the screen, and what panels cost. It runs on a display of its own, without the main window. */
import { setTimeout } from "node:timers/promises";
import { connectToX, type XConnection } from "../../src/platform/x11/connection.ts";
import { type Computer, withComputer } from "../app.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import { processorShare } from "./processor-time.ts";

const CARD_LIMIT_MS = 300;
/** For the whole app, whose own timers and browser take about half of it. */
const REST_LIMIT_PERCENT = 2;
const SETTLE_MS = 10_000;
const WATCH_MS = 9000;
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
  await until(() => app.backend.status.current() === "ready");
  app.mainWindow.window()!.close();
  await setTimeout(SETTLE_MS);
  const without = await share();

  x.send((client) => client.ChangeWindowAttributes(x.root, { eventMask: CHILDREN_CHANGE }));
  // A panel is mapped with its first picture. The browser's own windows are the window manager's.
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

  const cold = await timeToScreen(nudge);
  const [living] = await Promise.all([share(), panelEvent("UnmapNotify")]);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await setTimeout(500);
    times.push(await timeToScreen(nudge));
    const page = app.host.pages.all().find(({ kind }) => kind === "agent-notice")!;
    await Promise.all([page.run("zpAgentNotice.dismiss()"), panelEvent("UnmapNotify")]);
  }

  app.notifications.showCard({ title: "A card that stays", body: "", tone: "none", lifeMs: 0 });
  await setTimeout(SETTLE_MS);
  const resting = await share();
  const median = percentile(times, 0.5);
  return [
    {
      what: "from a nudge to its card's first frame on the screen",
      measured: ms(median),
      against: `under ${CARD_LIMIT_MS} ms; slowest ${ms(Math.max(...times))}; ${ms(cold)} when no turn has made a window ahead`,
      holds: median < CARD_LIMIT_MS,
    },
    {
      what: "the whole app with a panel at rest on the screen",
      measured: `${resting.toFixed(1)} % of a core`,
      against: `under ${REST_LIMIT_PERCENT} %; ${without.toFixed(1)} % before any panel; ${living.toFixed(1)} % while a card's line runs`,
      holds: resting < REST_LIMIT_PERCENT,
    },
  ];
}
