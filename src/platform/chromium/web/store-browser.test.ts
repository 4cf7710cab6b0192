import assert from "node:assert/strict";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../../test/own-display.ts";
import { serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
import { createPageWindows } from "../../x11/page-windows.ts";
import { findBrowser } from "../find-browser.ts";
import { startStoreBrowser } from "./store-browser.ts";

test("an address from the system is passed on, and never one that a page opens", async (t) => {
  const site = await serveSite({
    "/page": `<a id="tab" href="/tab"></a><a id="apart" href="/apart" target="_blank" rel="noopener noreferrer"></a>`,
  });
  t.after(site.close);
  const program = findBrowser({ os: "linux", env: process.env })!;
  const options = { program, profile: scratchFolder(t), display: false, isRoot: process.getuid?.() === 0 };
  const passedOn: string[] = [];
  const browser = await startStoreBrowser(options, 1, null, (url) => passedOn.push(url));
  t.after(browser.close);
  const opened: string[] = [];
  browser.tools.browser.on("Target.attachedToTarget", ({ targetInfo }) => opened.push(targetInfo.targetId));
  const { session } = await browser.newPage();
  await session.send("Runtime.runIfWaitingForDebugger");
  await session.send("Page.navigate", { url: site.url("/page") });
  const run = (expression: string) => session.send("Runtime.evaluate", { expression, userGesture: true });
  await until(async () => (await run("document.links.length")).result.value === 2);
  for (const script of [
    "tab.dispatchEvent(new MouseEvent('click', { ctrlKey: true }))",
    "apart.click()",
    "void open('/script', '', 'noopener,noreferrer')",
  ]) {
    const count = opened.length;
    await run(script);
    await until(() => opened.length > count, script);
  }
  await browser.tools.browser.send("Target.createTarget", { url: site.url("/mail") });
  await until(() => passedOn.length > 0);
  assert.deepEqual(passedOn, [site.url("/mail")]);
});

test("after the system has ended the processes of all pages for want of memory, pages open and paste again", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const windows = createPageWindows(display.env.DISPLAY);
  t.after(async () => {
    windows.close();
    await display.close();
  });
  const program = findBrowser({ os: "linux", env: process.env })!;
  const usual = { program, isRoot: process.getuid?.() === 0, xDisplay: display.env.DISPLAY };
  for (const shownIn of [windows, null]) {
    const options = { ...usual, profile: scratchFolder(t), display: shownIn !== null };
    const browser = await startStoreBrowser(options, 1, shownIn);
    t.after(browser.close);
    await browser.prepareToPaste({ text: "before", html: "", png: "" });
    const control = browser.tools.browser;
    const { targetInfos } = await control.send("Target.getTargets", { filter: [{ type: "page" }] });
    assert.equal(targetInfos.length, 1, "the browser's own page is there");
    const { targetId } = targetInfos[0];
    const { sessionId } = await control.send("Target.attachToTarget", { targetId, flatten: true });
    const session = browser.tools.session(sessionId);
    let isBack = false;
    session.on("Inspector.targetReloadedAfterCrash", () => {
      isBack = true;
    });
    // An empty document comes first, and a crash would be lost as the page follows it.
    const expression = `document.URL !== "about:blank" && document.readyState`;
    const state = () => session.send("Runtime.evaluate", { expression });
    await until(async () => (await state()).result.value === "complete");
    session.send("Page.crash").catch(() => {});
    // A page that is asked for at this moment may fail, but the next ones must not.
    await browser.newPage().catch(() => {});
    await until(() => isBack, "the browser's own page after its crash");
    await browser.newPage();
    await browser.prepareToPaste({ text: "after", html: "", png: "" });
  }
});
