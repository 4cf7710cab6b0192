/** The tray icon, its menu and its popover: the way back in while no window is open. */

import type { DashboardView } from "../../../common/contract/records/app.ts";
import type { MenuItem, Page, Point, Tray } from "../../../platform/desktop.ts";
import { drawIcon } from "../../../platform/draw-icon.ts";
import { trackAppClick } from "../../analytics/index.ts";
import type { Backend } from "../../backend/index.ts";
import { isRecent } from "../../base/clock.ts";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import { platformFeatures } from "../../base/platform-features.ts";
import { APP_ICON } from "./app-icon.ts";
import { createPopover } from "./popover.ts";
import { registerPopoverOperations } from "./popover-operations.ts";

const MENUBAR_ACTIVATION_QUIET_MS = 600;
/** Drawing the icon and reaching the tray must not slow the first page's load. */
const ICON_AFTER_MS = 1500;
const ICON_SIZES = [22, 32, 64];

export interface TrayDomain extends Domain {
  /** False where the desktop has no tray, and only a second start brings the window back. */
  isShown(): boolean;
  /** Whether an activation of the app now is about the icon or the popover. */
  menubarBusy(): boolean;
  popoverJustClosed(): boolean;
  isPopoverShown(): boolean;
  hidePopover(): void;
}

export function createTray(host: Host, { backend }: { backend: Pick<Backend, "status"> }): TrayDomain {
  const { clock, desktop, mainWindow } = host;
  const { reportError } = host.errors;
  const popover = createPopover(host);
  let tray: Tray | null = null;
  let hanging: Page | null = null;
  let trayClickedAt = Number.NEGATIVE_INFINITY;

  const hasJustBeen = (time: number) => isRecent(clock, time, MENUBAR_ACTIVATION_QUIET_MS);
  const open = (reason: string, view?: DashboardView) =>
    mainWindow.openDashboard(view, { userAsked: true, reason });

  async function act(control: string, element: string, action: () => unknown): Promise<void> {
    trayClickedAt = clock.now();
    trackAppClick(host.analytics, { surface: "tray", control, element, interactive: true });
    try {
      await action();
    } catch (error) {
      reportError("tray", error);
    }
  }

  const hasPopover = async () => host.os !== "win32" && (await desktop.windows.canShowPanels());

  async function openTamsel(click: Point | null): Promise<unknown> {
    return (await hasPopover()) ? popover.toggleMenubar(click) : open("tray-open-dashboard");
  }

  /**
   * While the dashboard doesn't respond, the tray's menu has an item that reloads it. The menu in the window
   * hangs too.
   */
  function noteHang(page: Page): void {
    function note(now: Page | null): void {
      hanging = now;
      tray?.setMenu(trayMenu());
    }
    page.onUnresponsive(() => note(page));
    for (const ending of [page.onResponsive, page.onGone, page.onDestroyed])
      ending(() => hanging === page && note(null));
  }

  function trayMenu(): MenuItem[] {
    const item = (label: string, control: string, action: () => unknown): MenuItem => ({
      label,
      click: () => void act(control, "menuitem", action),
    });
    const openDashboard = () => open("tray-open-dashboard");
    const quit = item("Quit", "quit", desktop.app.quit);
    const reload = hanging ? [item("Reload (not responding)", "reload", () => hanging?.reload())] : [];
    if (!platformFeatures(host.os).localBackend)
      return [item("Open Tamsel", "open_dashboard", openDashboard), ...reload, { separator: true }, quit];
    const status = backend.status.current();
    return [
      // The pointer is still on the menu, and so near the icon.
      item("Open Tamsel", "open_zenpod", async () => openTamsel(await desktop.screen.cursor())),
      item("Open Dashboard", "open_dashboard", openDashboard),
      ...reload,
      item("Set up Tamsel…", "open_settings", () => open("tray-settings", "settings")),
      { separator: true },
      { label: `Backend: ${status === "starting" ? "starting…" : status}`, enabled: false },
      { separator: true },
      { ...quit, accelerator: "CmdOrCtrl+Q" },
    ];
  }

  function showIcon(): void {
    tray = desktop.tray.create({
      icon: ICON_SIZES.map((size) => drawIcon(APP_ICON, size)),
      toolTip: "Tamsel",
    });
    tray.setMenu(trayMenu());
    tray.onClick((at) => void act("tray_icon", "tray", () => openTamsel(at)));
    if (host.env.ZP_SHOW_POPOVER === "1") void popover.toggleMenubar(null);
  }

  // From now on the icon is the way back in, so its first click must not have to wait.
  desktop.windows.onAllClosed(async () => {
    if (tray?.isShown() && (await hasPopover()) && !host.quit.isQuitting()) popover.createMenubar();
  });
  desktop.app.onPageCreated((page) => page.kind === "dashboard" && noteHang(page));
  backend.status.onChange(() => tray?.setMenu(trayMenu()));

  return {
    isShown: () => tray?.isShown() ?? false,
    menubarBusy: () => popover.isShown() || hasJustBeen(popover.hiddenAt()) || hasJustBeen(trayClickedAt),
    popoverJustClosed: () => hasJustBeen(popover.hiddenAt()),
    isPopoverShown: popover.isShown,
    hidePopover: popover.hideMenubar,

    operations: (registry) =>
      registerPopoverOperations(registry, {
        hide: popover.hideMenubar,
        openDashboard: mainWindow.openDashboard,
        quit: desktop.app.quit,
        reportError,
      }),
    startSteps: { afterWindow: { icon: () => host.quit.cancelOnQuit(clock.after(ICON_AFTER_MS, showIcon)) } },
  };
}
