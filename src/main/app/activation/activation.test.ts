import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import type { AppWindow } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { createActivation } from "./index.ts";

test("only the user's own coming back opens the dashboard", async (t) => {
  const folder = scratchFolder(t);
  const cases: [situation: string, byDock: string, bySwitcher: string][] = [
    ["", "dock-activate", "app-switcher"],
    ["shown minimised", "dock-activate", "app-switcher"],
    ["shown", "", ""],
    ["shown nudge", "", ""],
    ["nudge", "activation-after-nudge", "activation-after-nudge"],
    ["launching", "dock-activate", ""],
    ["dictating", "", ""],
    ["pressed", "dock-activate", ""],
    ["popover", "dock-activate", ""],
    ["popover closed", "", ""],
    ["preview", "dock-activate", ""],
  ];
  for (const [situation, ...expected] of cases) {
    const is = (fact: string) => () => situation.includes(fact);
    const [clock, dock, switcher] = [turnedClock(), new Signal(), new Signal()];
    const opened: unknown[] = [];
    const host = hostIn(folder, {
      clock,
      desktop: {
        app: {
          onActivate: dock.listen,
          onDidBecomeActive: switcher.listen,
          onDidResignActive: new Signal().listen,
        },
        windows: { focused: () => (is("preview")() ? ({} as AppWindow) : null) },
      },
      mainWindow: {
        window: () => ({ isVisible: is("shown"), isMinimized: is("minimised") }) as AppWindow,
        dashboard: () => null,
        openDashboard: async (_, how) => opened.push(how?.reason) > 0,
      },
    });
    createActivation(host, {
      dictation: { takeActivation: is("dictating") },
      notifications: { recentAgentNudgeShown: is("nudge"), cardActivation: { isPressRecent: is("pressed") } },
      gate: { launchWindowPending: is("launching") },
      tray: { menubarBusy: is("popover"), popoverJustClosed: is("closed") },
    });
    for (const [at, event] of [dock, switcher].entries()) {
      event.emit();
      await clock.turn(750);
      assert.equal(opened.splice(0).join(), expected[at], situation);
    }
  }
});
