/**
 * What it means that the app has come to the front. The system tells of a Dock click, the app switcher and a press on
 * one of the app's own panels in the same way, and only the first two may open the dashboard.
 */

import { zpVoice } from "../../../common/contract/voice.ts";
import type { CancelTimer } from "../../base/clock.ts";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import type { Dictation } from "../../dictation/index.ts";
import type { Notifications } from "../../notifications/index.ts";
import type { Gate } from "../gate/index.ts";
import type { TrayDomain } from "../tray/index.ts";

const AGENT_NUDGE_ACTIVATION_GRACE_MS = 750;

export interface ActivationNeeds {
  dictation: Pick<Dictation, "takeActivation">;
  notifications: Pick<Notifications, "recentAgentNudgeShown"> & {
    cardActivation: Pick<Notifications["cardActivation"], "isPressRecent">;
  };
  gate: Pick<Gate, "launchWindowPending">;
  tray: Pick<TrayDomain, "menubarBusy" | "popoverJustClosed">;
}

export function createActivation(
  host: Host,
  { dictation, notifications, gate, tray }: ActivationNeeds,
): Domain {
  const { clock, desktop, mainWindow, pages } = host;
  const { app } = desktop;
  let cancelDeferral: CancelTimer | undefined;

  /** A minimised window counts as none, so that it is brought back. */
  function mainWindowOnScreen(): boolean {
    const window = mainWindow.window();
    return window?.isVisible() === true && !window.isMinimized();
  }

  /** The user has come to a window of its own, such as a preview's. */
  function hasComeToAnother(): boolean {
    const focused = desktop.windows.focused();
    return focused !== null && focused !== mainWindow.window();
  }

  function open(reason: string): void {
    mainWindow
      .openDashboard(undefined, { userAsked: true, reason })
      .catch((error) => host.errors.reportError("activation", error));
  }

  /**
   * Just after a notification, waits before opening the dashboard. A click on the notification activates the
   * app before the click itself is heard of, and the click decides what opens.
   */
  function deferForNudge(): boolean {
    if (!notifications.recentAgentNudgeShown()) return false;
    cancelDeferral?.();
    cancelDeferral = clock.after(AGENT_NUDGE_ACTIVATION_GRACE_MS, () => open("activation-after-nudge"));
    return true;
  }

  app.onActivate(() => {
    if (mainWindowOnScreen() || deferForNudge()) return;
    // The dashboard would pull the user away from the app that they dictate into.
    if (!dictation.takeActivation() && !tray.popoverJustClosed()) open("dock-activate");
  });

  // With no window on screen, this is all that the app switcher sends.
  app.onDidBecomeActive(() => {
    pages.push(zpVoice.members.onAppFront, { front: true });
    if (notifications.cardActivation.isPressRecent() || dictation.takeActivation()) return;
    if (gate.launchWindowPending() || tray.menubarBusy()) return;
    if (mainWindowOnScreen() || hasComeToAnother()) return;
    if (!deferForNudge()) open("app-switcher");
  });

  app.onDidResignActive(() => pages.push(zpVoice.members.onAppFront, { front: false }));

  return {
    operations: (registry) => registry.handle(zpVoice.members.appFront, app.isActive),
    quitSteps: { release: { deferral: () => cancelDeferral?.() } },
  };
}
