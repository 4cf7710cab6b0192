/** Puts the app together: every object is made once, in order, and handed to those that need it. */
import { homedir } from "node:os";
import { join } from "node:path";
import { createPageRegistry, messageOf, type PageRegistry } from "../base/page-registry.ts";
import type { Environment } from "../base/system.ts";
import { zpWindowsDictation } from "../contract/small-objects.ts";
import { type ChromiumDesktop, createChromiumDesktop } from "../platform/chromium/desktop.ts";
import { findBrowser } from "../platform/chromium/find-browser.ts";
import type { Os } from "../platform/desktop.ts";
import { type PageError, registerPageReports } from "./errors/page-reports.ts";
import { createBackendLog } from "./folders/backend-log.ts";
import { resolveUserDataDir } from "./folders/data-dir.ts";
import { createLocalSocketPath } from "./folders/local-socket-path.ts";
import { resolveLogPaths } from "./folders/log-paths.ts";
import { buildApplicationMenu } from "./menu/application-menu.ts";
import { registerClipboardOperations } from "./operations/clipboard-operations.ts";
import { registerMeetingLinks } from "./operations/meeting-links.ts";
import { registerPageOperations } from "./operations/page-operations.ts";
import { noUpdates, registerUpdateOperations } from "./operations/update-operations.ts";
import { createMainWindow, type MainWindow } from "./window/main-window.ts";
import { registerWindowOperations } from "./window/window-operations.ts";

export interface AppOptions {
  os: Os;
  env: Environment;
  version: string;
  /** The folder with the built pages and scripts. */
  buildFolder: string;
  /** False only records what would leave the app, for tests. */
  outside?: boolean;
}

export interface App {
  readonly desktop: ChromiumDesktop;
  readonly registry: PageRegistry;
  readonly mainWindow: MainWindow;
  /** False on a computer without a display. */
  readonly isOnScreen: boolean;
  /** Loads every page again, after its files changed. */
  reloadPages(): void;
}

const APP_THEME = "tamsel";
const MEET_HOST = "meet.google.com";

/** The window's colour before and behind its page, the same as the page's own, so that nothing flashes. */
const WINDOW_COLOUR = "#141110";

/** Null when the app already runs: that copy has been asked to show itself. */
export async function startApp(options: AppOptions): Promise<App | null> {
  const { os, env, version, buildFolder } = options;
  const dataDir = resolveUserDataDir(homedir(), { os, env, log: (line) => console.log(`[tamsel] ${line}`) });
  const log = createBackendLog({ dir: resolveLogPaths({ isPackaged: false, os, env }).dir });
  const desktop = createDesktop(options, dataDir, log);
  if (!(await desktop.app.requestSingleInstanceLock())) return null;

  let quitting = false;
  desktop.app.onBeforeQuit(() => {
    quitting = true;
  });

  const mainWindow = createMainWindow({
    desktop,
    bridgesFolder: join(buildFolder, "bridges"),
    themeArguments: () => ["--zp-theme=dark", `--zp-agent-theme=${APP_THEME}`],
    windowColour: WINDOW_COLOUR,
    isQuitting: () => quitting,
    log,
  });

  const registry = createPageRegistry({ log });
  registerPageOperations({
    registry,
    operations: [
      () => os === "win32" || registry.notOnThisComputer(zpWindowsDictation.members.request),
      () => registerWindowOperations(registry, { mainWindow: mainWindow.window, glass: noGlass }),
      () =>
        registerPageReports(registry, {
          errors: pageErrorsIn(log),
          analytics: null,
          appTheme: () => APP_THEME,
        }),
      () =>
        registerClipboardOperations(registry, {
          clipboard: desktop.clipboard,
          fontFolder: join(buildFolder, "fonts"),
        }),
      () =>
        registerMeetingLinks(registry, { shell: desktop.shell, meetHost: env.TAMSEL_MEET_HOST || MEET_HOST }),
      () => registerUpdateOperations(registry, { version, updater: noUpdates }),
    ],
    reportError: (source, error) => log(`[tamsel] ${source} failed: ${messageOf(error)}`),
    ready: () => desktop.bridge.setReceiver(registry.receiver),
  });

  desktop.app.onSecondInstance(() => {
    log("[tamsel] Another start asked for the window.");
    mainWindow.openDashboard();
  });
  desktop.app.onActivate(mainWindow.openDashboard);

  await desktop.app.whenReady();
  desktop.menu.setApplication(buildApplicationMenu(desktop));
  mainWindow.openDashboard();
  return {
    desktop,
    registry,
    mainWindow,
    isOnScreen: hasDisplay(os, env),
    reloadPages: () => mainWindow.dashboard()?.reload(),
  };
}

function createDesktop(options: AppOptions, dataDir: string, log: (line: string) => void): ChromiumDesktop {
  const { os, env, version, buildFolder, outside = true } = options;
  const program = findBrowser({ os, env });
  if (!program)
    throw new Error("Tamsel needs a Chromium-family browser. Install one, or name it in TAMSEL_BROWSER.");
  return createChromiumDesktop({
    os,
    browser: {
      program,
      profile: join(dataDir, "browser"),
      display: hasDisplay(os, env),
      devToolsPort: Number(env.TAMSEL_DEVTOOLS_PORT) || undefined,
      isRoot: process.getuid?.() === 0,
    },
    pagesFolder: join(buildFolder, "pages"),
    scriptsFolder: join(buildFolder, "host"),
    version,
    isPackaged: false,
    resourcesPath: buildFolder,
    instanceSocket: createLocalSocketPath({ dataDir, os })("instance.sock"),
    outside,
    log,
  });
}

/** A Mac and a Windows computer always have one; elsewhere the session says so. */
function hasDisplay(os: Os, env: Environment): boolean {
  return env.TAMSEL_HEADLESS !== "1" && (os !== "linux" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY));
}

/** A browser's window has no glass to look through. */
const noGlass = { apply: () => ({ ok: false, mode: "solid", level: 0, vibrancy: false }) as const };

/** The log names the fault and its place, never the message: that may hold the person's words. */
function pageErrorsIn(log: (line: string) => void) {
  return {
    capture({ source, name, details }: PageError) {
      log(`[pages] ${source} ${name} at ${details.filename ?? details.url}:${details.line ?? "?"}`);
    },
  };
}
