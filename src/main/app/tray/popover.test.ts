import assert from "node:assert/strict";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import type { AppWindow, Page } from "../../../platform/desktop.ts";
import { systemClock } from "../../base/clock.ts";
import { hostIn } from "../../base/host.fixture.ts";
import type { PrepareSmallWindow, SmallWindow } from "../../base/small-window.ts";
import { createPopover } from "./popover.ts";

const HOUR = 3_600_000;

test("the click that closes the popover doesn't open it again, and a later one does, also when the clock was set back", async (t) => {
  let now = Date.now();
  let isShown = false;
  let onHide = () => {};
  const window = {
    onBlur() {},
    onHide: (listener: () => void) => (onHide = listener),
  } as unknown as AppWindow;
  const page = { watchKeys() {}, send() {} } as unknown as Page;
  function smallWindow(_: string, prepare?: PrepareSmallWindow): SmallWindow {
    prepare?.({ window, page });
    const hide = () => {
      isShown = false;
      onHide();
    };
    const open = { window, page };
    const show = () => {
      isShown = true;
    };
    return { current: () => open, ensure: () => open, show, isShown: () => isShown, hide, release: hide };
  }
  const workArea = { x: 0, y: 0, width: 1000, height: 800 };
  const display = { id: 1, bounds: workArea, workArea, scaleFactor: 1 };
  const popover = createPopover(
    hostIn(scratchFolder(t), {
      clock: { ...systemClock, now: () => now },
      desktop: { screen: { nearestPoint: () => display } },
      smallWindow,
    }),
  );

  for (const [later, opens] of [
    [100, false],
    [300, true],
    [-HOUR, true],
  ] as const) {
    isShown = true;
    popover.hideMenubar();
    now += later;
    await popover.toggleMenubar({ x: 900, y: 10 });
    assert.equal(isShown, opens, `${later} ms after it closed`);
  }
});
