import { once } from "node:events";
import { join } from "node:path";
import { hostOs } from "../../src/base/system.ts";
import { startBrowser } from "../../src/platform/chromium/browser-process.ts";
import { findBrowser } from "../../src/platform/chromium/find-browser.ts";
import { type Computer, withComputer } from "../app.ts";
import { until } from "../until.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const ROUNDS = 5;
const LIMIT = 1.5;

export function measure(): Promise<Figure[]> {
  return withComputer(async (computer) => {
    const rounds = [];
    for (let round = 0; round <= ROUNDS; round++) {
      rounds.push({ bare: await bareWindow(computer), app: await dashboard(computer, round) });
    }
    // The first makes the profiles, as only the first start on a computer does.
    const usual = rounds.slice(1);
    const [bare, app] = (["bare", "app"] as const).map((which) =>
      percentile(
        usual.map((round) => round[which]),
        0.5,
      ),
    );
    return [
      {
        what: "start to a loaded dashboard",
        measured: ms(app!),
        against: `${(app! / bare!).toFixed(2)} x a bare browser window (${ms(bare!)}), at most ${LIMIT}`,
        holds: app! <= bare! * LIMIT,
      },
    ];
  });
}

/** By the app's own clock, which starts with its process. */
async function dashboard(computer: Computer, round: number): Promise<number> {
  const app = computer.spawn();
  const line = await until(() => [...computer.log().matchAll(/dashboard loaded (\d+) ms/g)][round]);
  app.kill("SIGTERM");
  await once(app, "exit");
  return Number(line[1]);
}

/** The same browser with the same switches, up to a loaded page of one word. */
async function bareWindow({ home }: Computer): Promise<number> {
  const program = findBrowser({ os: hostOs(), env: process.env })!;
  const begun = performance.now();
  const { tools, ended } = startBrowser({
    program,
    profile: join(home, "bare-browser"),
    display: false,
    isRoot: process.getuid?.() === 0,
  });
  const { targetId } = await tools.browser.send("Target.createTarget", {
    url: "about:blank",
    newWindow: true,
  });
  const { sessionId } = await tools.browser.send("Target.attachToTarget", { targetId, flatten: true });
  const page = tools.session(sessionId);
  await page.send("Page.enable");
  const loaded = new Promise((resolve) => page.on("Page.loadEventFired", resolve));
  await page.send("Page.navigate", { url: "data:text/html,<h1>Tamsel</h1>" });
  await loaded;
  const took = performance.now() - begun;
  await tools.browser.send("Browser.close").catch(() => {});
  await ended;
  return took;
}
