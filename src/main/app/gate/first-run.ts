/** The ways from the onboarding pane to the dashboard. Set-up is recorded for the computer, not for the account. */

import { zp } from "../../../common/contract/onboarding.ts";
import type { DashboardView } from "../../../common/contract/records/app.ts";
import type { DesktopApp, Notifications } from "../../../platform/desktop.ts";
import type { Backend } from "../../backend/index.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { FlagFiles } from "../../base/flag-files.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { Dictation } from "../../dictation/index.ts";
import type { MainWindow } from "../window/main-window.ts";
import type { PaneRouter } from "../window/open-dashboard.ts";
import { runSteps, type Step } from "./steps.ts";

export interface FirstRunParts {
  desktop: {
    app: Pick<DesktopApp, "isPackaged" | "setOpensAtLogin">;
    notifications: Pick<Notifications, "settings">;
  };
  flags: Pick<FlagFiles, "isOnboarded" | "markOnboarded">;
  dictation: Pick<Dictation, "support">;
  backend: Pick<Backend, "reapplyBackendGates" | "restartBackend">;
  notifications: { chooseNotifications(enabled: boolean): Promise<void> };
  router: Pick<PaneRouter, "isUpdateMode" | "openDashboard">;
  mainWindow: Pick<MainWindow, "activePane" | "destroyPane">;
  analytics: Analytics;
  errors: { reportError: ReportError };
}

export function registerFirstRun(registry: PageRegistry, parts: FirstRunParts): void {
  registry.handle(zp.members.isOnboarded, parts.flags.isOnboarded);
  registry.handle(zp.members.isUpdateMode, parts.router.isUpdateMode);

  registry.handle(zp.members.finish, async (_, sent) => {
    const choice = {
      dictation: sent?.dictation === true && parts.dictation.support().supported,
      notifications: sent?.notifications === true,
    };
    // Without this record, set-up isn't over. An earlier record may still say yes to dictation, which the
    // user may have declined now.
    if (!parts.flags.markOnboarded({ dictation: choice.dictation })) return false;
    await runSteps("first run", finishingSteps(parts, choice), parts.errors.reportError);
    return true;
  });

  registry.handle(zp.members.enterDashboard, async () => ({
    ok: true,
    enteredDashboard: await leaveOnboarding(parts, "onboarding-enter-dashboard"),
  }));
}

function finishingSteps(
  parts: FirstRunParts,
  choice: { dictation: boolean; notifications: boolean },
): Step[] {
  const { backend, desktop } = parts;
  const { dictation, notifications } = choice;

  return [
    {
      name: "notification switch",
      holds: true,
      run: () => parts.notifications.chooseNotifications(notifications),
    },
    // Now the user expects the system's question. A later notification must not bring it by surprise.
    {
      name: "notification permission",
      run: () => notifications && desktop.notifications.settings({ request: true }),
    },
    { name: "backend gates", holds: true, run: backend.reapplyBackendGates },
    { name: "count", run: () => parts.analytics.track("onboarding_completed", choice) },
    // A backend that started before set-up was over refuses to fetch its models.
    {
      name: "backend",
      run: () => dictation && backend.restartBackend("Setting up dictation...", "onboarding-dictation-on"),
    },
    { name: "login item", run: () => desktop.app.isPackaged && desktop.app.setOpensAtLogin(true) },
    { name: "dashboard", holds: true, run: () => leaveOnboarding(parts, "onboarding-finish", "agents") },
  ];
}

/**
 * Opens the dashboard, and closes onboarding only if that has worked. The app may show onboarding again
 * instead, and the window would be empty without its pane.
 */
async function leaveOnboarding({ router, mainWindow }: FirstRunParts, reason: string, view?: DashboardView) {
  await router.openDashboard(view, { userAsked: true, reason });
  const hasEntered = mainWindow.activePane() === "dashboard";
  if (hasEntered) mainWindow.destroyPane("onboarding");
  return hasEntered;
}
