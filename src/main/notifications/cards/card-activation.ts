/**
 * Leaves the app truly active after a click on a card. Once the button is up on a panel, macOS lists the app as the
 * front one and refuses to activate it. So it is asked while the button is down, and after a tap that was too quick
 * for that, the app is hidden and shown once. Other systems need none of it.
 */
import { sleep } from "../../base/clock.ts";
import type { Host } from "../../base/host.ts";

const AGENT_NOTICE_PRESS_MS = 1500;
const OPEN_SETTLE_MS = 100;
const SETTLE_MS = 400;
const RESHOW_MS = 60;
/** The activation that a press causes lands a little before or after it. */
const SLACK_MS = 50;

export interface CardActivation {
  activateForNoticePress(): void;
  /** Opens a window for a click. The repair comes first, so that the window appears once. */
  guardNoticeOpen(open: () => unknown): Promise<void>;
  /** The repair for a click that has opened its window already. */
  guardNoticeActivation(): Promise<void>;
  /** Whether a press on a card is activating the app now. Then the card's click decides what opens. */
  isPressRecent(): boolean;
}

export function createCardActivation(
  host: Pick<Host, "os" | "clock" | "log" | "desktop" | "mainWindow" | "isQuietLaunch">,
): CardActivation {
  const { clock, log, mainWindow } = host;
  const { app, windows } = host.desktop;
  const isNeeded = host.os === "darwin" && !host.isQuietLaunch;
  let press = { at: Number.NEGATIVE_INFINITY, wasActive: false };
  let becameActiveAt = Number.NEGATIVE_INFINITY;

  app.onDidBecomeActive(() => {
    becameActiveAt = clock.steady();
  });

  const isPressRecent = () => clock.steady() - press.at < AGENT_NOTICE_PRESS_MS;
  const pressNow = () => ({ at: clock.steady(), wasActive: app.isActive() });

  async function repairAfter(settleMs: number): Promise<void> {
    const { at, wasActive } = isPressRecent() ? press : pressNow();
    // A click on one of the system's own notifications needs no repair, and would see the window go and come back.
    if (!isNeeded || wasActive || !(await windows.canShowPanels())) return;
    await sleep(clock, settleMs);
    if (becameActiveAt >= at - SLACK_MS) return;

    log(`[present] notice click left Tamsel inactive after ${settleMs}ms; hiding and showing to recover`);
    press = pressNow();
    app.hide();
    await sleep(clock, RESHOW_MS);
    press = pressNow();
    app.show();
    await mainWindow.openDashboard(undefined, { userAsked: true, reason: "notice-activation-recover" });
    mainWindow.dashboard()?.focus();
  }

  return {
    isPressRecent,
    activateForNoticePress() {
      if (!isNeeded) return;
      press = pressNow();
      log("[present] notice press: activating");
      app.focus({ steal: true });
    },
    async guardNoticeOpen(open) {
      await repairAfter(OPEN_SETTLE_MS);
      await open();
    },
    guardNoticeActivation: () => repairAfter(SETTLE_MS),
  };
}
