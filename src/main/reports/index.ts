/** Watches the app itself: its faults, the deaths of its pages, and the dashboard's memory. */
import { release } from "node:os";
import { join } from "node:path";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { ErrorReporter } from "../base/error-reports.ts";
import { logFolders } from "../base/files/log-tail.ts";
import type { Host } from "../base/host.ts";
import type { Cloud } from "../cloud/index.ts";
import { createDiagnostics } from "./diagnostics/index.ts";
import { createErrorOutbox } from "./outbox/error-outbox.ts";
import { attachPageDiagnostics } from "./page-diagnostics.ts";
import { registerPageReports } from "./page-reports.ts";
import { startRendererMemoryTrim } from "./renderer-memory-trim.ts";
import { installRendererRecovery } from "./renderer-recovery.ts";

/** Reports are first sent after so long, so that the dashboard paints before. */
const FIRST_SEND_MS = 4000;
/** As often as the account's counts are sent. */
const RETRY_MS = 3_600_000;

export interface ReportsNeeds {
  cloud: Pick<Cloud, "auth" | "cloudFetch" | "config">;
  /** What the app was doing, for a report. */
  surroundings(): Fields;
}

export interface Reports extends Domain {
  /** Takes every fault of the app that is filed anywhere. */
  readonly reporter: ErrorReporter;
  /** Sends what is due. Called also after a sign-in, since only signed-in users can send reports. */
  sendReports(): Promise<void>;
}

export function createReports(host: Host, { cloud, surroundings }: ReportsNeeds): Reports {
  const { clock, dataDir, desktop, errors, log, quit, settings } = host;
  const { app } = desktop;
  const folder = join(dataDir, "error-outbox");
  let isShared: boolean | undefined;
  const outbox = createErrorOutbox({
    folder,
    clock,
    places: { home: host.home, app: app.resourcesPath },
    logFolders: logFolders(host),
    isShared() {
      isShared ??= settings.isOn("shareCrashReports");
      return isShared;
    },
    context: () => ({
      appVersion: app.version,
      releaseEnvironment: cloud.config.env,
      os: app.os,
      osVersion: app.osVersion() || release(),
      architecture: process.arch,
      shellVersion: app.shellVersion(),
      runtimeVersion: app.runtimeVersion,
      deviceId: host.account.deviceId(),
      ...surroundings(),
    }),
    count: (fatal) => host.analytics.track("app_error", { stage: "other", error_code: "unknown", fatal }),
    async upload(report, dump, signal) {
      const { uploadErrorReport } = await import("./outbox/upload-report.ts");
      await uploadErrorReport(cloud, report, dump, signal);
    },
  });
  settings.onSwitch("shareCrashReports", (on) => {
    isShared = on;
    void outbox.sharingChanged(on);
  });

  const diagnostics = createDiagnostics({ desktop, clock, logDir: host.logDir, surroundings });

  async function sendWaiting(): Promise<void> {
    if (settings.isOn("shareCrashReports")) {
      const { importCrashDumps } = await import("./outbox/crash-dumps.ts");
      await importCrashDumps(app.crashDumpsPath(), folder, outbox);
    }
    await outbox.flush();
  }

  desktop.app.onPageCreated((page) => {
    attachPageDiagnostics(page, errors, quit.isClosing);
    if (page.isAppPage) installRendererRecovery(page, { clock, errors, log, isQuitting: quit.isClosing });
  });

  const stopWaitingForFirstPane = host.pages.onLoaded(({ kind }) => {
    if (kind !== "dashboard" && kind !== "onboarding") return;
    stopWaitingForFirstPane();
    log(`[tamsel] ${kind} loaded ${Math.round(performance.now())} ms after the start`);
  });

  return {
    reporter: outbox,
    sendReports: outbox.flush,
    operations(registry) {
      registerPageReports(registry, errors);
    },
    startSteps: {
      afterWindow: {
        "dashboard memory trim": () => trimDashboardMemory(host),
        "waiting reports": () =>
          quit.cancelOnQuit(clock.after(FIRST_SEND_MS, () => void sendWaiting().catch(() => {}))),
        diagnostics: diagnostics.start,
        "reports every hour": () => quit.cancelOnQuit(clock.every(RETRY_MS, () => void outbox.flush())),
      },
    },
    quitSteps: { exit: { "error reports": outbox.close, diagnostics: diagnostics.stop } },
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
