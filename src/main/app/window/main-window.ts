/** The app's one main window and its two panes. One is shown at a time; switching never loads a page again. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppWindow, Desktop, Page, Point, Size } from "../../../platform/desktop.ts";
import type { PresentOptions } from "../../base/host.ts";
import type { Log } from "../../base/reporting.ts";
import { attempt } from "../../base/thrown.ts";
import { type AgentWindowGlass, createAgentWindowGlass } from "./looks/agent-window-glass.ts";
import type { ThemeStore } from "./looks/theme-store.ts";
import { DEFAULT_BUTTON_POSITION, installWindowButtonAlignment } from "./looks/window-button-alignment.ts";
import { TRANSPARENT, themeArgs, themeBg, windowsTitleBarOverlay } from "./looks/window-looks.ts";
import { presentationPlan } from "./window-presentation.ts";

/** Small enough to sit beside another app on a laptop. */
const MIN_SIZE: Size = { width: 720, height: 440 };
const TITLE_BAR = 40;
const USUAL_SIZE: Size = { width: 1040, height: 720 };

export type PaneName = "onboarding" | "dashboard";

export interface MainWindowParts {
  desktop: Pick<Desktop, "app" | "screen" | "windows">;
  /** The folder with the built scripts that run in pages before their own. */
  bridgesFolder: string;
  theme: Pick<ThemeStore, "get" | "onChange">;
  /** What a pane is started with besides the theme. */
  paneArguments(name: PaneName): string[];
  /** A copy started only to check a change never takes the front. */
  isQuietLaunch: boolean;
  log: Log;
}

export interface MainWindow {
  /** Null while no window is open. */
  window(): AppWindow | null;
  /** The pane's page, shown or not. */
  pane(name: PaneName): Page | null;
  dashboard(): Page | null;
  activePane(): PaneName | null;
  /** Makes the window and the pane where they are missing. A new window stays hidden until it is presented. */
  attachPane(name: PaneName): Page;
  destroyPane(name: PaneName): void;
  presentMainWindow(how?: PresentOptions): void;
  /** Where the dashboard's toolbar has its middle, for macOS's window buttons. */
  alignButtons(center: unknown): void;
  readonly glass: Pick<AgentWindowGlass, "apply">;
}

export function createMainWindow(parts: MainWindowParts): MainWindow {
  const { desktop, theme } = parts;
  const { os } = desktop.app;
  const panes = new Map<PaneName, Page>();
  let window: AppWindow | null = null;
  let activePane: PaneName | null = null;
  let alignButtons: ((center: unknown) => void) | null = null;

  const glass = createAgentWindowGlass({
    os,
    window: () => window,
    isDashboardShown: () => activePane === "dashboard",
    solidColour: () => themeBg(theme.get()),
  });

  theme.onChange((now) => {
    glass.repaint();
    if (os === "win32") window?.setTitleBarOverlay(windowsTitleBarOverlay(now));
  });

  function ensureMainWindow(): AppWindow {
    if (window) return window;
    const area = workArea(desktop);
    const least = leastSize(area);
    window = desktop.windows.create({
      title: "Tamsel",
      ...area,
      opensWhereLeft: true,
      minWidth: least.width,
      minHeight: least.height,
      titleBarStyle: "hidden",
      background: themeBg(theme.get()),
      show: false,
      // Glass is only possible in a window that was transparent from the start.
      ...(os === "darwin" && {
        transparent: true,
        activeGlassInBackground: true,
        windowButtonPosition: DEFAULT_BUTTON_POSITION,
      }),
      ...(os === "win32" && { titleBarOverlay: windowsTitleBarOverlay(theme.get()), autoHideMenuBar: true }),
    });
    window.onClosed(() => {
      window = null;
      // A page doesn't close with its window, and a forgotten dashboard costs more than a hundred megabytes.
      for (const name of [...panes.keys()]) destroyPane(name);
    });
    return window;
  }

  function attachPane(name: PaneName): Page {
    const shown = ensureMainWindow();
    // A page that kept crashing isn't loaded again by itself. It is made anew here, or the user would get an
    // empty window.
    if (panes.get(name)?.isCrashed()) destroyPane(name);
    const page = panes.get(name) ?? makePane(name, shown);
    for (const other of panes.values()) if (other !== page) shown.removeView(other);
    shown.addView(page);
    // What shows behind a pane is the window's own colour, or its glass.
    shown.setViewBackground(page, TRANSPARENT);
    shown.setWindowButtonsVisible(true);
    activePane = name;
    glass.repaint();
    return page;
  }

  function makePane(name: PaneName, holder: AppWindow): Page {
    const page = desktop.windows.createPage({
      kind: name,
      file: `${name}/${name}.html`,
      bridgeScript: readFileSync(join(parts.bridgesFolder, `${name}-bridge.js`), "utf8"),
      startArguments: [...themeArgs(theme.get()), ...parts.paneArguments(name)],
    });
    if (name === "dashboard") {
      page.onLoadStart(glass.reset);
      page.onGone(glass.reset);
      if (os === "darwin") alignButtons = installWindowButtonAlignment(holder, page);
    }
    panes.set(name, page);
    return page;
  }

  function destroyPane(name: PaneName): void {
    panes.get(name)?.close();
    panes.delete(name);
    if (activePane === name) activePane = null;
    if (name !== "dashboard") return;
    alignButtons?.(null);
    alignButtons = null;
    glass.reset();
  }

  function presentMainWindow({ userAsked = false, reason = "unspecified" }: PresentOptions = {}): void {
    const shown = ensureMainWindow();
    const state = {
      userAsked: userAsked && !parts.isQuietLaunch,
      appActive: desktop.app.isActive(),
      windowVisible: shown.isVisible(),
      minimized: shown.isMinimized(),
    };
    const plan = presentationPlan(state);
    parts.log(
      `[present] reason=${reason} userAsked=${state.userAsked} appActive=${state.appActive} ` +
        `visible=${state.windowVisible} minimized=${state.minimized} plan=${plan}`,
    );
    if (plan === "show-inactive") shown.showInactive();
    if (plan !== "activate") return;
    shown.restore();
    shown.show();
    // Showing alone leaves an app that has just started behind the one in front.
    shown.focus();
    desktop.app.focus({ steal: true });
  }

  return {
    window: () => window,
    pane: (name) => panes.get(name) ?? null,
    dashboard: () => panes.get("dashboard") ?? null,
    activePane: () => activePane,
    attachPane,
    destroyPane,
    presentMainWindow,
    alignButtons: (center) => alignButtons?.(center),
    glass,
  };
}

/** A desktop that can't name its displays gets a window of the usual size. */
function workArea(desktop: Pick<Desktop, "screen">): Size & Partial<Point> {
  return attempt(() => desktop.screen.primary().workArea) ?? USUAL_SIZE;
}

/** A small display at 200 % has less room than the usual least size, and the system's title bar takes some of it. */
function leastSize({ width, height }: Size): Size {
  return {
    width: Math.min(MIN_SIZE.width, width),
    height: Math.min(MIN_SIZE.height, height - TITLE_BAR),
  };
}
