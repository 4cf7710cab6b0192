/** The least that any app with a window costs: the same browser with the same switches, on a page of one word. */
import { join } from "node:path";
import { hostOs } from "../../src/main/base/system.ts";
import { startBrowser } from "../../src/platform/chromium/browser-process.ts";
import { findBrowser } from "../../src/platform/chromium/find-browser.ts";
import { runScript } from "../../src/platform/chromium/own-page.ts";
import type { Computer } from "../app.ts";
import { until } from "../until.ts";

export const display = process.env.TAMSEL_HEADLESS === "0";

export interface BareWindow {
  processId: number;
  /** When the page's word was on the screen, by the wall clock. */
  paintedAt: number;
  close(): Promise<unknown>;
}

export async function openBareWindow({ home }: Computer): Promise<BareWindow> {
  const url = "data:text/html,<h1>Tamsel</h1>";
  const program = findBrowser({ os: hostOs(), env: process.env })!;
  const {
    tools,
    process: browser,
    ended,
  } = startBrowser(
    { program, profile: join(home, "bare-browser"), display, isRoot: process.getuid?.() === 0 },
    { tone: "dark", background: "#000000" },
    { url },
  );
  const targetId = await new Promise((resolve) => {
    tools.browser.on("Target.targetCreated", ({ targetInfo }) => resolve(targetInfo.targetId));
    void tools.browser.send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
  });
  const { sessionId } = await tools.browser.send("Target.attachToTarget", { targetId, flatten: true });
  const painted = await until(() => runScript(tools.session(sessionId), PAINTED), "the bare window's paint");
  return {
    processId: browser.pid!,
    paintedAt: Number(painted),
    async close() {
      await tools.browser.send("Browser.close").catch(() => {});
      return ended;
    },
  };
}

const PAINTED = `performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0].startTime`;
