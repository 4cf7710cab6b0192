/** The small window that a click on the tray icon opens. It is made once, and then only hidden and shown. */

import { zpMenu } from "../../../common/contract/menubar.ts";
import type { Point } from "../../../platform/desktop.ts";
import { isRecent } from "../../base/clock.ts";
import { activeDisplay } from "../../base/displays.ts";
import type { Host } from "../../base/host.ts";
import { menubarBounds } from "./menubar-position.ts";

/** A click on the icon may first close the popover by taking its focus. That click must not open it again. */
const RECLICK_MS = 250;

export interface Popover {
  toggleMenubar(click: Point | null): Promise<void>;
  hideMenubar(): void;
  /** Makes the window ahead, which takes a second or more. */
  createMenubar(): void;
  isShown(): boolean;
  hiddenAt(): number;
}

export function createPopover(
  host: Pick<Host, "clock" | "desktop" | "env" | "pages" | "smallWindow">,
): Popover {
  const { clock, desktop } = host;
  let hiddenAt = Number.NEGATIVE_INFINITY;

  const popover = host.smallWindow("menubar", ({ window, page }) => {
    // This variable keeps the popover open, so that pictures can be taken of it.
    if (host.env.ZP_SHOW_POPOVER !== "1") window.onBlur(hideMenubar);
    page.watchKeys([], ({ type, key }) => type === "down" && key === "Escape" && hideMenubar());
    window.onHide(() => {
      hiddenAt = clock.now();
    });
  });

  function hideMenubar(): void {
    popover.hide();
  }

  return {
    hideMenubar,
    createMenubar: () => void popover.ensure(),
    isShown: popover.isShown,
    hiddenAt: () => hiddenAt,
    async toggleMenubar(click) {
      if (popover.isShown()) return hideMenubar();
      if (isRecent(clock, hiddenAt, RECLICK_MS)) return;
      const display = click ? desktop.screen.nearestPoint(click) : await activeDisplay(desktop.screen);
      const { bounds, anchor } = menubarBounds(display, click);
      host.pages.pushTo(popover.ensure().page, zpMenu.members.onOpen, anchor);
      popover.show(bounds);
    },
  };
}
