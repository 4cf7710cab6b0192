import assert from "node:assert/strict";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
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
