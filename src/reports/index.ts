/** Watches the app itself: faults and deaths of pages, the dashboard's memory, and the events of a launch. */
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { trackAppClick } from "./click-analytics.ts";
import { recordUsableAnalyticsLaunch, trackFirstLaunchOnce } from "./launch-analytics.ts";
import { attachPageDiagnostics } from "./page-diagnostics.ts";
import { registerPageEvents } from "./page-events.ts";
import { registerPageReports } from "./page-reports.ts";
import { startRendererMemoryTrim } from "./renderer-memory-trim.ts";
import { installRendererRecovery } from "./renderer-recovery.ts";

export { trackAppClick };

export function createReports(host: Host): Domain {
  const { analytics, clock, desktop, env, errors, flags, log, quit, settings } = host;
  const launch = { app: desktop.app, analytics, env, flags, settings };

  desktop.app.onPageCreated((page) => {
    attachPageDiagnostics(page, errors, quit.isClosing);
    if (page.isAppPage) installRendererRecovery(page, { clock, errors, log, isQuitting: quit.isClosing });
  });

  const stopWaitingForFirstPane = host.pages.onLoaded(({ kind }) => {
    if (kind !== "dashboard" && kind !== "onboarding") return;
    stopWaitingForFirstPane();
    log(`[tamsel] ${kind} loaded ${Math.round(performance.now())} ms after the start`);
    recordUsableAnalyticsLaunch(launch);
  });

  return {
    operations(registry) {
      registerPageEvents(registry, analytics);
      registerPageReports(registry, {
        errors,
        analytics: { trackClick: (click) => trackAppClick(analytics, click) },
      });
    },
    startSteps: {
      prepare: { "first launch": () => trackFirstLaunchOnce(launch) },
      afterWindow: { "dashboard memory trim": () => trimDashboardMemory(host) },
    },
  };
}

function trimDashboardMemory({ clock, desktop, log, mainWindow, quit }: Host): void {
  const windowState = () => {
    const window = mainWindow.window();
    return window && { shown: window.isVisible() && !window.isMinimized(), focused: window.isFocused() };
  };
  const idleSeconds = () => desktop.power.idleSeconds();
  quit.cancelOnQuit(
    startRendererMemoryTrim({ clock, log, dashboard: mainWindow.dashboard, windowState, idleSeconds }),
  );
}
