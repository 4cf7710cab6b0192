/** Watches the app itself: faults and deaths of pages, and the dashboard's memory. */
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { attachPageDiagnostics } from "./page-diagnostics.ts";
import { registerPageReports } from "./page-reports.ts";
import { startRendererMemoryTrim } from "./renderer-memory-trim.ts";
import { installRendererRecovery } from "./renderer-recovery.ts";

export function createReports(host: Host): Domain {
  const { clock, desktop, errors, log, quit } = host;

  // `quit.isClosing` is handed on uncalled, so whether the app is closing can be asked when
  // something goes wrong, not when the page is made.
  desktop.app.onPageCreated((page) => {
    attachPageDiagnostics(page, errors, quit.isClosing);
    // Pages that are not the app's own get the diagnostics but no recovery.
    if (page.isAppPage) installRendererRecovery(page, { clock, errors, log, isQuitting: quit.isClosing });
  });

  // The callback ends its own subscription, so one line is logged for whichever of the two pages
  // loads first. Other kinds return early and leave it waiting.
  const stopWaitingForFirstPane = host.pages.onLoaded(({ kind }) => {
    if (kind !== "dashboard" && kind !== "onboarding") return;
    stopWaitingForFirstPane();
    log(`[tamsel] ${kind} loaded ${Math.round(performance.now())} ms after the start`);
  });

  return {
    operations(registry) {
      registerPageReports(registry, errors);
    },
    startSteps: {
      afterWindow: { "dashboard memory trim": () => trimDashboardMemory(host) },
    },
  };
}

function trimDashboardMemory({ clock, desktop, log, mainWindow, quit }: Host): void {
  // Read afresh at each call, since the window can come and go. A minimized window counts as not
  // shown, whatever `isVisible` says.
  const windowState = () => {
    const window = mainWindow.window();
    return window && { shown: window.isVisible() && !window.isMinimized(), focused: window.isFocused() };
  };
  const idleSeconds = () => desktop.power.idleSeconds();
  // What the trim returns goes to `cancelOnQuit`, which ties its end to the app's.
  quit.cancelOnQuit(
    startRendererMemoryTrim({ clock, log, dashboard: mainWindow.dashboard, windowState, idleSeconds }),
  );
}
