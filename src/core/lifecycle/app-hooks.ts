/** What follows from what, for the app's whole life. Closing the last window is not here: nothing follows from it. */
import { pageReports } from "../../contract/page-reports.ts";
import { zpBackend } from "../../contract/zp-backend.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import { recordUsableAnalyticsLaunch } from "../../reports/launch-analytics.ts";
import { attachPageDiagnostics } from "../../reports/page-diagnostics.ts";
import { installRendererRecovery } from "../../reports/renderer-recovery.ts";
import { getTheme } from "../../rules/looks/agent-appearance.ts";
import type { AppParts } from "../app-parts.ts";

export function installAppHooks(parts: AppParts): void {
  const { desktop, registry, pages, mainWindow, router, quit, themeSchedule } = parts;
  const { app } = desktop;

  app.onSecondInstance(() => router.openDashboard(undefined, { userAsked: true, reason: "second-instance" }));
  app.onActivate(() => {
    // Leaves only the opening of the dashboard out; the other activation listener below still
    // ticks the theme schedule.
    if (parts.gate.launchWindowPending()) return;
    void router.openDashboard(undefined, { userAsked: true, reason: "dock-activate" });
  });

  app.onPageCreated((page) => {
    attachPageDiagnostics(page, parts.errors, quit.isClosing);
    // Takes isClosing and not isQuitting: when chats could not be saved, the app stays open with
    // isQuitting true but isClosing false. A page that dies then must still come back, or the
    // unsaved words would be out of reach.
    if (page.isAppPage) installRendererRecovery(page, { ...parts, isQuitting: quit.isClosing });
  });

  // Removes itself on its first call, so only the first pane to load is logged and recorded as the
  // launch. The const must be set before the listener runs.
  const stopWaitingForFirstPane = mainWindow.onPaneLoaded((name) => {
    stopWaitingForFirstPane();
    parts.log(`[tamsel] ${name} loaded ${Math.round(performance.now())} ms after the start`);
    recordUsableAnalyticsLaunch({ ...parts, app });
  });
  mainWindow.onPaneLoaded((name, page) => {
    // A dashboard that has just loaded missed earlier backend events, so it is sent the present
    // status.
    if (name === "dashboard") registry.push(page, zpBackend.members.onEvent, parts.backend.status.snapshot());
  });

  parts.account.onFeaturesChanged(() => pages.push(zpDash.members.onAppFeaturesChanged, parts.features()));

  app.onActivate(themeSchedule.tick);
  // A scheduled change may have fallen due while the computer slept.
  desktop.power.on("resume", themeSchedule.tick);
  parts.theme.onChange((theme) => {
    const { tone } = getTheme(theme);
    app.setTone(tone);
    pages.push(pageReports.members.toneChanged, tone);
    pages.push(pageReports.members.appThemeChanged, theme);
    parts.analytics.track("setting_changed", {
      setting_key: "theme",
      value_enum: theme,
      trigger: "user",
      entry_point: "dashboard",
    });
  });
}
