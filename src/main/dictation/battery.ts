/**
 * Warns while the computer runs on a battery that is nearly empty: a mark on the dictation pill, and a card at the top
 * of the screen that stays until somebody dismisses it or plugs in.
 */

import { zpCriticalBattery } from "../../common/contract/critical-battery.ts";
import { SMALL_WINDOWS } from "../../common/contract/small-windows.ts";
import type { CancelTimer } from "../base/clock.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";

const LOW_PERCENT = 5;
const POLL_MS = 30_000;
/** How often the battery is read while the warning shows. It must go soon after the charger is plugged in. */
const PLUGGED_IN_MS = 3000;

export interface BatteryWarning {
  start(): CancelTimer;
  registerOperations(registry: PageRegistry): void;
}

type BatteryHost = Pick<Host, "clock" | "desktop" | "env" | "errors" | "os" | "pages" | "smallWindow">;

export function createBatteryWarning(
  { clock, desktop, env, errors, os, pages, smallWindow }: BatteryHost,
  lowChanged: (isLow: boolean) => void,
): BatteryWarning {
  const { notifications, power, screen, windows } = desktop;
  /** Null while the battery is not low. */
  let percentage: number | null = null;
  /** The percentage at which the card was dismissed. It comes back only when the battery falls further. */
  let dismissedAt: number | null = null;
  let isReading = false;

  const popup = smallWindow("critical-battery", ({ page }) => page.onLoaded(sendState));

  function sendState(): void {
    const page = popup.current()?.page;
    if (page) pages.pushTo(page, zpCriticalBattery.members.onState, { percentage });
  }

  async function read(): ReturnType<typeof power.batteryPercent> {
    const simulated = desktop.app.isPackaged ? "" : env.TAMSEL_SIMULATE_BATTERY_PERCENT;
    return simulated && /^\d{1,3}$/.test(simulated) ? Number(simulated) : power.batteryPercent();
  }

  async function check({ warns }: { warns: boolean }): Promise<void> {
    if (isReading) return;
    isReading = true;
    try {
      const now = await read();
      if (now === undefined) return;
      if (now === null || now >= LOW_PERCENT) clear();
      else if (warns) await warn(now);
    } catch (error) {
      errors.reportError("battery-warning", error);
    } finally {
      isReading = false;
    }
  }

  function clear(): void {
    dismissedAt = null;
    if (percentage === null) return;
    percentage = null;
    lowChanged(false);
    popup.release();
  }

  async function warn(now: number): Promise<void> {
    if (percentage === null) lowChanged(true);
    // On a Mac every reading is news. Other desktops warn by themselves and keep each notification in a list,
    // so there only a new percentage is.
    const isNews = os === "darwin" || percentage !== now;
    percentage = now;
    sendState();
    if (dismissedAt !== null && now >= dismissedAt) return;
    dismissedAt = null;
    if (await windows.canShowPanels()) {
      const { width, height } = SMALL_WINDOWS["critical-battery"];
      const { workArea } = screen.primary();
      const x = Math.round(workArea.x + (workArea.width - width) / 2);
      popup.show({ x, y: workArea.y + 2, width, height });
    } else dismissedAt = now; // Without a card there is nothing to dismiss, so each percentage is told once.
    if (isNews && notifications.isSupported()) {
      const body = `${now}% battery remaining. Plug in now.`;
      notifications.show({ title: "Tamsel", body }, () => {});
    }
  }

  return {
    start() {
      void check({ warns: true });
      const cancelPoll = clock.every(POLL_MS, () => void check({ warns: true }));
      const cancelQuick = clock.every(
        PLUGGED_IN_MS,
        () => percentage !== null && void check({ warns: false }),
      );
      return () => {
        cancelPoll();
        cancelQuick();
      };
    },

    registerOperations(registry) {
      registry.handle(zpCriticalBattery.members.dismiss, () => {
        popup.release();
        dismissedAt = percentage ?? 0;
        return { ok: true };
      });
    },
  };
}
