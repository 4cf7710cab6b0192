/** Puts the app together: every object is made once, in order, and handed to those that need it. */
import { homedir } from "node:os";
import { join } from "node:path";
import { type ChromiumDesktop, createChromiumDesktop } from "../platform/chromium/desktop.ts";
import { findBrowser } from "../platform/chromium/find-browser.ts";
import type { Os } from "../platform/desktop.ts";
import { buildApplicationMenu } from "./application-menu.ts";
import { createBackendLog } from "./backend-log.ts";
import { registerClipboardOperations } from "./clipboard-operations.ts";
import { type Environment, resolveUserDataDir } from "./data-dir.ts";
import { createLocalSocketPath } from "./local-socket-path.ts";
import { resolveLogPaths } from "./log-paths.ts";
import { createMainWindow, type MainWindow } from "./main-window.ts";
import { createPageRegistry, type PageRegistry } from "./page-registry.ts";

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
  /** Loads every page again, after its files changed. */
  reloadPages(): void;
}

/** The window's colour before and behind its page, the same as the page's own, so that nothing flashes. */
const WINDOW_COLOUR = "#141110";

/** Null when the app already runs: that copy has been asked to show itself. */
export async function startApp(options: AppOptions): Promise<App | null> {
  const { os, env, version, buildFolder } = options;
  const dataDir = resolveUserDataDir(homedir(), { os, env, log: (line) => console.log(`[tamsel] ${line}`) });
  const logs = resolveLogPaths({ isPackaged: false, os, env });
  const log = createBackendLog({ dir: logs.dir });
  const socketPath = createLocalSocketPath({ dataDir, os });

  const program = findBrowser({ os, env });
  if (!program)
    throw new Error("Tamsel needs a Chromium-family browser. Install one, or name it in TAMSEL_BROWSER.");
  const desktop = createChromiumDesktop({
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
    instanceSocket: socketPath("instance.sock"),
    outside: options.outside ?? true,
    log,
  });
  if (!(await desktop.app.requestSingleInstanceLock())) return null;

  let quitting = false;
  desktop.app.onBeforeQuit(() => {
    quitting = true;
  });

  const registry = createPageRegistry({ log });
  const mainWindow = createMainWindow({
    desktop,
    bridgesFolder: join(buildFolder, "bridges"),
    themeArguments: () => ["--zp-theme=dark", "--zp-agent-theme=tamsel"],
    windowColour: WINDOW_COLOUR,
    isQuitting: () => quitting,
    log,
  });
  registerOperations();
  desktop.bridge.setReceiver(registry.receiver);
  desktop.app.onSecondInstance(mainWindow.openDashboard);
  desktop.app.onActivate(mainWindow.openDashboard);

  await desktop.app.whenReady();
  desktop.menu.setApplication(buildApplicationMenu(desktop));
  mainWindow.openDashboard();
  return { desktop, registry, mainWindow, reloadPages: () => mainWindow.dashboard()?.reload() };

  function registerOperations(): void {
    registerClipboardOperations(registry, {
      clipboard: desktop.clipboard,
      fontFolder: join(buildFolder, "fonts"),
    });
  }
}

/** A Mac and a Windows computer always have one; elsewhere the session says so. */
function hasDisplay(os: Os, env: Environment): boolean {
  return env.TAMSEL_HEADLESS !== "1" && (os !== "linux" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY));
}
