/** The app's one main window and the dashboard pane in it. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppWindow, Desktop, Page, Point, Size } from "../../platform/desktop.ts";
import { installRendererRecovery } from "../errors/renderer-recovery.ts";

const MIN_WIDTH = 720;
const MIN_HEIGHT = 440;

export interface MainWindowParts {
  desktop: Desktop;
  /** The folder with the built scripts that run in pages before their own. */
  bridgesFolder: string;
  themeArguments(): string[];
  windowColour: string;
  isQuitting(): boolean;
  log(line: string): void;
}

export interface MainWindow {
  /** Null while no window is open. */
  window(): AppWindow | null;
  dashboard(): Page | null;
  /** Shows the dashboard, making the window and the page when there are none. */
  openDashboard(): void;
}

export function createMainWindow(parts: MainWindowParts): MainWindow {
  const { desktop } = parts;
  let window: AppWindow | null = null;
  let dashboard: Page | null = null;

  function ensureWindow(): AppWindow {
    if (window) return window;
    const area = workArea(desktop);
    const made = desktop.windows.create({
      title: "Tamsel",
      ...area,
      width: Math.max(1040, area.width),
      height: Math.max(720, area.height),
      minWidth: MIN_WIDTH,
      minHeight: MIN_HEIGHT,
      titleBarStyle: "hidden",
      background: parts.windowColour,
      show: false,
    });
    made.onClosed(() => {
      window = null;
      // A page doesn't close with its window, and a forgotten dashboard costs more than a hundred megabytes.
      dashboard?.close();
      dashboard = null;
    });
    window = made;
    return made;
  }

  function ensureDashboard(): Page {
    if (dashboard) return dashboard;
    const page = desktop.windows.createPage({
      kind: "dashboard",
      file: "dashboard/dashboard.html",
      bridgeScript: readFileSync(join(parts.bridgesFolder, "dashboard-bridge.js"), "utf8"),
      startArguments: parts.themeArguments(),
    });
    installRendererRecovery(page, {
      name: "dashboard",
      reload: () => page.reload(),
      isQuitting: parts.isQuitting,
      log: parts.log,
      notify: (name, reason) => parts.log(`[recover] ${name} page back after ${reason}`),
    });
    dashboard = page;
    return page;
  }

  return {
    window: () => window,
    dashboard: () => dashboard,
    openDashboard() {
      const shown = ensureWindow();
      shown.addView(ensureDashboard());
      shown.restore();
      shown.show();
    },
  };
}

/** A desktop that can't name its displays gets a window of the smallest usual size. */
function workArea(desktop: Desktop): Size & Partial<Point> {
  try {
    return desktop.screen.primary().workArea;
  } catch {
    return { width: 0, height: 0 };
  }
}
