/** The window of a tab that has left the panel, and the window in which a page signs its user in. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Point, Rect, Size } from "../../../common/contract/records/geometry.ts";
import {
  centred,
  PREVIEW_WINDOW_MIN,
  previewWindowBounds,
} from "../../../common/rules/preview/window-bounds.ts";
import type { Display, WindowOptions } from "../../../platform/desktop.ts";
import type { Host } from "../../base/host.ts";
import type { TabWindow } from "./tab.ts";

const SIGN_IN_MIN: Size = { width: 240, height: 160 };
/**
 * The height of the line with the site's name, above a sign-in page. The page gets the size that it has asked
 * for.
 */
const SITE_HEIGHT = 32;
/** The system may draw it above a window's bounds, and it has to stay on the screen. */
const TITLE_BAR_HEIGHT = 32;

export type TabWindows = ReturnType<typeof createTabWindows>;

export function createTabWindows(host: Host, themeArguments: () => string[]) {
  const { desktop, settings } = host;
  /** Where the mouse holds each window that is still being dragged out. */
  const grips = new WeakMap<TabWindow, Point>();
  let openTabs = 0;

  function open(options: WindowOptions): TabWindow {
    const page = desktop.windows.createPage({
      kind: "preview-window",
      file: "preview-window/preview-window.html",
      bridgeScript: readFileSync(
        join(desktop.app.resourcesPath, "bridges", "preview-window-bridge.js"),
        "utf8",
      ),
      startArguments: themeArguments(),
    });
    const window = desktop.windows.create({ ...options, show: false });
    window.onClosed(() => page.close());
    page.onGone(() => page.reload());
    // A window that is hidden as it opens would come up minimised.
    window.showInactive();
    window.addView(page);
    return { window, page };
  }

  function focus({ window, page }: TabWindow): void {
    window.restore();
    window.show();
    page.focus();
  }

  return {
    focus,

    /** With `at` the tab is being dragged, and its window opens under the mouse. */
    openForTab(at: Point | null): TabWindow {
      const bounds = previewWindowBounds({
        saved: settings.readSettings().previewWindowBounds,
        areas: desktop.screen.all().map(roomOn),
        near: host.mainWindow.window()?.getBounds(),
        open: openTabs++,
        at,
      });
      const made = open({
        ...bounds,
        minWidth: PREVIEW_WINDOW_MIN.width,
        minHeight: PREVIEW_WINDOW_MIN.height,
      });
      const { window } = made;
      window.onClosed(() => {
        openTabs--;
        if (!window.isFullScreen()) settings.writeSettings({ previewWindowBounds: window.getBounds() });
      });
      if (at) grips.set(made, { x: at.x - (bounds.x ?? at.x), y: at.y - (bounds.y ?? at.y) });
      else focus(made);
      return made;
    },

    openForSignIn(size: Size, opener: TabWindow | null): TabWindow {
      const parent = opener?.window ?? host.mainWindow.window();
      const display = parent ? desktop.screen.matching(parent.getBounds()) : desktop.screen.primary();
      const width = Math.max(size.width, SIGN_IN_MIN.width);
      const height = Math.max(size.height, SIGN_IN_MIN.height) + SITE_HEIGHT;
      const bounds = centred({ width, height }, roomOn(display));
      const made = open({ ...bounds, minimizable: false, fullScreenable: false });
      made.window.setParent(parent);
      focus(made);
      return made;
    },

    moveDrag(dragged: TabWindow, at: Point): void {
      const grip = grips.get(dragged);
      if (grip) dragged.window.setPosition(at.x - grip.x, at.y - grip.y);
    },

    endDrag(dragged: TabWindow): void {
      if (grips.delete(dragged)) focus(dragged);
    },
  };
}

function roomOn({ workArea }: Display): Rect {
  return { ...workArea, y: workArea.y + TITLE_BAR_HEIGHT, height: workArea.height - TITLE_BAR_HEIGHT };
}
