/*
 * Builds the application menu as plain data, with roles for what the system provides and click
 * handlers for reload and zoom. A handler receives the window that the command applies to and acts
 * on its topmost page, so nothing about windows is kept between clicks. The operating system
 * decides the first menu and the full-screen shortcut.
 */
import type { AppWindow, Desktop, MenuItem, Page } from "../../platform/desktop.ts";

const ZOOM_STEP = 0.5;
const ZOOM_MIN = -8;
const ZOOM_MAX = 9;

export function buildApplicationMenu(desktop: Desktop): MenuItem[] {
  // Turns a change of level into a click handler and keeps the result from -8 to 9: at 9, Zoom In
  // asks for 9.5 and gets 9. Without a page it does nothing.
  const zoom = (change: (level: number) => number) => (window: AppWindow | null) => {
    const page = topPage(window);
    page?.setZoomLevel(Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, change(page.zoomLevel()))));
  };
  const larger = zoom((level) => level + ZOOM_STEP);
  const quit: MenuItem = { role: "quit", accelerator: "CmdOrCtrl+Q" };
  const isMac = desktop.app.os === "darwin";
  return [
    isMac
      ? {
          role: "appMenu",
          submenu: [{ role: "about" }, { separator: true }, { role: "hide" }, { separator: true }, quit],
        }
      : { label: "File", submenu: [quit] },
    { role: "editMenu" },
    {
      label: "View",
      submenu: [
        { label: "Reload", click: (window) => topPage(window)?.reload() },
        { separator: true },
        { label: "Actual Size", accelerator: "CmdOrCtrl+0", click: zoom(() => 0) },
        { label: "Zoom In", accelerator: "CmdOrCtrl+Plus", click: larger },
        // The same key without Shift, which is what most people press.
        { label: "Zoom In (Equal)", accelerator: "CmdOrCtrl+=", visible: false, click: larger },
        { label: "Zoom Out", accelerator: "CmdOrCtrl+-", click: zoom((level) => level - ZOOM_STEP) },
        { separator: true },
        { role: "toggleFullScreen", accelerator: isMac ? "Control+Command+F" : "F11" },
      ],
    },
    { role: "windowMenu" },
  ];
}

/**
 * The last view counts as the topmost. No window, or one without views, gives null.
 */
const topPage = (window: AppWindow | null): Page | null => window?.views().at(-1) ?? null;
