import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import type { MenuItem, Page } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { createTray } from "./index.ts";

test("a dashboard that hangs can be reloaded from the tray, until it answers again or is gone", async (t) => {
  const created = new Signal<[Page]>();
  const signals = {
    onUnresponsive: new Signal(),
    onResponsive: new Signal(),
    onGone: new Signal(),
    onDestroyed: new Signal(),
  };
  const listeners = Object.entries(signals).map(([name, { listen }]) => [name, listen]);
  const page = { kind: "dashboard", ...Object.fromEntries(listeners) } as Page;
  let menu: MenuItem[] = [];
  const tray = {
    setMenu(items: MenuItem[]) {
      menu = items;
    },
    onClick: () => () => {},
    isShown: () => true,
  };
  const clock = turnedClock();
  const host = hostIn(scratchFolder(t), {
    clock,
    desktop: {
      app: { onPageCreated: created.listen },
      windows: { onAllClosed: new Signal().listen, canShowPanels: async () => false },
      tray: { create: () => tray },
    },
  });
  const status = {
    current: () => "ready" as const,
    snapshot: () => assert.fail(),
    onChange: new Signal<["ready"]>().listen,
  };
  createTray(host, { backend: { status } }).startSteps?.afterWindow?.icon?.();
  await clock.turn(2000);
  created.emit(page);

  const offersReload = () => menu.some(({ label }) => label === "Reload (not responding)");
  for (const ending of ["onResponsive", "onGone", "onDestroyed"] as const) {
    signals.onUnresponsive.emit();
    assert.ok(offersReload());
    signals[ending].emit();
    assert.ok(!offersReload(), ending);
  }
});
