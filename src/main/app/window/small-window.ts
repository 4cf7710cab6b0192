/** Makes the window and the page of a row of the small windows' table. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppTheme } from "../../../common/contract/records/app.ts";
import { SMALL_WINDOWS, type SmallWindowName } from "../../../common/contract/small-windows.ts";
import type { Desktop } from "../../../platform/desktop.ts";
import type { Clock } from "../../base/clock.ts";
import type { OpenSmallWindow, PrepareSmallWindow, SmallWindow } from "../../base/small-window.ts";
import { TRANSPARENT, themeArgs } from "./looks/window-looks.ts";

interface SmallWindowHost {
  desktop: Pick<Desktop, "windows"> & { app: Pick<Desktop["app"], "resourcesPath"> };
  clock: Clock;
}

interface SmallWindowOptions {
  name: SmallWindowName;
  prepare?: PrepareSmallWindow;
  theme(): AppTheme;
}

export function createSmallWindow(
  { desktop, clock }: SmallWindowHost,
  { name, prepare, theme }: SmallWindowOptions,
): SmallWindow {
  let open: OpenSmallWindow | null = null;
  let hasLoaded = false;
  let waitsToShow = false;

  function ensure(): OpenSmallWindow {
    // A page that kept crashing isn't loaded again by itself, and the window would come up empty.
    if (open?.page.isCrashed()) open.window.destroy();
    if (open) return open;
    const made = makeWindow(desktop, name, theme());
    open = made;
    made.window.onClosed(() => {
      made.page.close();
      open = null;
      hasLoaded = false;
      waitsToShow = false;
    });
    // The domain listens first, so that the page has its state before anybody sees it.
    prepare?.(made);
    made.page.onLoaded(() => {
      hasLoaded = true;
      if (waitsToShow) present(made);
    });
    return made;
  }

  function present({ window }: OpenSmallWindow): void {
    waitsToShow = false;
    if (SMALL_WINDOWS[name].kind === "popover") {
      window.show();
      window.focus();
    } else window.showInactive();
  }

  function hide(): void {
    waitsToShow = false;
    open?.window.hide();
  }

  const isShown = () => waitsToShow || open?.window.isVisible() === true;

  return {
    current: () => open,
    ensure,
    isShown,
    hide,
    show(bounds) {
      const made = ensure();
      if (bounds) made.window.setBounds(bounds);
      if (hasLoaded) present(made);
      else waitsToShow = true;
    },
    release() {
      hide();
      clock.after(0, () => isShown() || open?.window.destroy());
    },
  };
}

function makeWindow(
  { windows, app }: SmallWindowHost["desktop"],
  name: SmallWindowName,
  theme: AppTheme,
): OpenSmallWindow {
  const { kind, width, height, movable = false } = SMALL_WINDOWS[name];
  const isPanel = kind !== "popover";
  const page = windows.createPage({
    kind: name,
    file: `${name}/${name}.html`,
    bridgeScript: readFileSync(join(app.resourcesPath, "bridges", "small-windows-bridge.js"), "utf8"),
    startArguments: themeArgs(theme),
    transparent: true,
  });
  const window = windows.create({
    width,
    height,
    movable,
    panel: true,
    focusable: !isPanel,
    show: false,
    frame: false,
    transparent: true,
    background: TRANSPARENT,
    shadow: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullScreenable: false,
  });
  if (isPanel) window.setAlwaysOnTop(true, "screen-saver");
  window.setOnEveryDesktop(true, { overFullScreen: true, keepAppKind: true });
  if (kind === "click-through") window.setIgnoreMouse(true);
  window.addView(page);
  return { window, page };
}
