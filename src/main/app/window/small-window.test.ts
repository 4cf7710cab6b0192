import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { BUILD } from "../../../../scripts/build.ts";
import { openTestDesktop } from "../../../../test/desktop.ts";
import { until } from "../../../../test/until.ts";
import { zpCriticalBattery } from "../../../common/contract/critical-battery.ts";
import type { AppWindow } from "../../../platform/desktop.ts";
import { systemClock } from "../../base/clock.ts";
import { createPageRegistry } from "../../base/page-registry.ts";
import { createSmallWindow } from "./small-window.ts";

const pages = mkdtempSync(join(tmpdir(), "tamsel-small-"));
let desktop: Awaited<ReturnType<typeof openTestDesktop>>;
/** The app's main one. Without any, the browser would end and start again between the tests. */
let main: AppWindow;

before(async () => {
  const folder = join(pages, "critical-battery");
  mkdirSync(folder);
  writeFileSync(join(folder, "critical-battery.html"), '<!doctype html><script src="start.js"></script>');
  writeFileSync(join(folder, "start.js"), "zpCriticalBattery.onState((state) => window.state = state)");
  desktop = await openTestDesktop(pages);
  main = desktop.windows.create({});
});
afterEach(() => {
  for (const window of desktop.windows.all()) if (window !== main) window.destroy();
});
after(async () => {
  await desktop.close();
  rmSync(pages, { recursive: true, force: true });
});

/** The battery popup in a real browser, with its real bridge and operations, and a page of the test's own. */
function batteryPopup() {
  const registry = createPageRegistry({ log() {} });
  const { windows } = desktop;
  const popup = createSmallWindow(
    { desktop: { windows, app: { resourcesPath: BUILD } }, clock: systemClock },
    {
      name: "critical-battery",
      theme: () => "ubuntu",
      prepare: ({ page }) =>
        page.onLoaded(() => registry.push(page, zpCriticalBattery.members.onState, { percentage: 4 })),
    },
  );
  registry.handle(zpCriticalBattery.members.dismiss, () => {
    popup.release();
    return { ok: true };
  });
  desktop.bridge.setReceiver(registry.receiver);
  return { popup, windows };
}

test("a small window shows once its page has loaded, is dismissed from that page, and can come again", async () => {
  const { popup, windows } = batteryPopup();
  assert.deepEqual(windows.all(), [main]);
  for (const x of [10, 20]) {
    popup.show({ x, y: 2 });
    const { window, page } = popup.current()!;
    assert.deepEqual([popup.isShown(), window.isVisible()], [true, false]);
    await until(() => window.isVisible());
    assert.deepEqual([window.getBounds(), window.isFocused()], [{ x, y: 2, width: 372, height: 98 }, false]);
    assert.deepEqual(await page.run("[state, document.documentElement.dataset.agentTheme, typeof zpDash]"), [
      { percentage: 4 },
      "ubuntu",
      "undefined",
    ]);

    await page.run("void zpCriticalBattery.dismiss()").catch(() => {});
    await until(() => page.isDestroyed());
    assert.deepEqual([popup.current(), windows.all()], [null, [main]]);
  }
});

test("a hide takes back a show that waits, and a show takes back a release", async () => {
  const { popup } = batteryPopup();
  popup.show();
  popup.hide();
  const { window, page } = popup.current()!;
  await new Promise<void>((loaded) => page.onLoaded(loaded));
  assert.equal(window.isVisible(), false);

  popup.release();
  popup.show();
  await new Promise<void>((later) => systemClock.after(1, later));
  assert.deepEqual([popup.current()?.window === window, window.isVisible()], [true, true]);
});

test("a page that has died is made anew for the next show", async () => {
  const { popup } = batteryPopup();
  const { page } = popup.ensure();
  await until(() => !page.isLoading());
  await page.debugger.attach("1.3");
  void page.debugger.send("Page.crash").catch(() => {});
  await until(() => page.isCrashed());
  popup.show();
  await until(() => popup.current()!.window.isVisible());
  assert.deepEqual([page.isDestroyed(), popup.current()!.page.isCrashed()], [true, false]);
});
