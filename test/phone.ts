/** A phone with a browser of its own: a small screen, and a finger in place of a mouse. */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { spawnBrowser } from "../src/platform/chromium/browser-process.ts";
import { findBrowser } from "../src/platform/chromium/find-browser.ts";
import type { Page } from "../src/platform/desktop.ts";
import { savePicture } from "./page-runner.ts";
import { until } from "./until.ts";

export type Phone = Awaited<ReturnType<typeof openPhone>>;

export async function openPhone(t: Pick<TestContext, "after">, url: string) {
  const profile = mkdtempSync(join(tmpdir(), "tamsel-phone-"));
  const program = findBrowser({ os: "linux", env: process.env })!;
  const browser = spawnBrowser(
    { program, profile, display: false, isRoot: process.getuid?.() === 0 },
    { switches: ["--headless=new", "--no-startup-window"] },
  );
  t.after(async () => {
    await browser.tools.browser.send("Browser.close").catch(() => {});
    await browser.ended;
    rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
  });
  const { targetId } = await browser.tools.browser.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await browser.tools.browser.send("Target.attachToTarget", {
    targetId,
    flatten: true,
  });
  const { send, on } = browser.tools.session(sessionId);
  const faults: string[] = [];
  on("Runtime.exceptionThrown", ({ exceptionDetails }) =>
    faults.push(exceptionDetails.exception?.description),
  );
  on("Log.entryAdded", ({ entry }) => entry.level === "error" && faults.push(`${entry.text} ${entry.url}`));
  await send("Runtime.enable");
  await send("Log.enable");
  const resize = (width: number, height: number) =>
    send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 2, mobile: width < 720 });
  await resize(390, 844);
  await send("Emulation.setTouchEmulationEnabled", { enabled: true });

  async function run(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
  const open = (address: string) => send("Page.navigate", { url: address });
  await open(url);

  /** The first element in sight that fits and holds the text. */
  const shown = (selector: string, text: string) =>
    `[...document.querySelectorAll(${JSON.stringify(selector)})].find((node) =>
      node.checkVisibility() && (node.innerText + (node.ariaLabel ?? "")).includes(${JSON.stringify(text)}))`;

  return {
    run,
    open,
    resize,
    /** What went wrong in the page. */
    faults,
    /** Waits until the text is in sight. */
    sees: (text: string, selector = "body") =>
      until(() => run(`${shown(selector, text)} !== undefined`), `"${text}" in ${selector}`),
    async tap(text: string, selector = "button"): Promise<void> {
      const place = await until(
        () =>
          run(`{ const node = ${shown(selector, text)};
            if (node && !node.disabled) {
              node.scrollIntoView({ block: "nearest" });
              const { x, y, width, height } = node.getBoundingClientRect();
              ({ x: x + width / 2, y: y + height / 2 });
            } }`),
        `"${text}" to tap`,
      );
      await send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [place] });
      await send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
    },
    type: (text: string) => send("Input.insertText", { text }),
    /** What axe-core finds wrong with the page as it is, its fades at their ends. */
    async barriers(): Promise<unknown> {
      await run(readFileSync(join(import.meta.dirname, "../node_modules/axe-core/axe.min.js"), "utf8"));
      await run(
        "document.getAnimations().forEach((fade) => fade.effect.getTiming().iterations === 1 && fade.finish())",
      );
      return run(
        "axe.run().then(({ violations }) => violations.map(({ id, nodes }) => id + ': ' + nodes[0].html))",
      );
    },
    picture: (name: string) => savePicture({ debugger: { send } } as unknown as Page, name),
  };
}
