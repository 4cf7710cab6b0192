/** Where a window is: on the user's screen, or in memory when there is none. */
import type { Display, Rect, Size } from "../desktop.ts";
import type { BrowserHost } from "./browser-host.ts";
import type { Session } from "./devtools.ts";
import type { Placement } from "./windows.ts";

export function placeOnScreen(
  host: BrowserHost,
  page: string,
  session: Session,
  isWhereLeft = false,
): Placement {
  let filling = false;
  let last = Promise.resolve();
  /** One after the other: a window must be in its normal state before it can be moved. */
  const change = (bounds: Record<string, unknown>) => {
    // The window may have closed meanwhile, and a panel has none.
    last = last.then(() => host.changeWindow(page, bounds)).catch(() => {});
  };
  return {
    isWhereLeft,
    setBounds(bounds) {
      filling = host.displays().some((display) => fills(bounds, display));
      if (filling) return change({ windowState: "maximized" });
      const { x: left, y: top, width, height } = bounds;
      change({ windowState: "normal" });
      change({ left, top, width, height });
    },
    setState(windowState) {
      if (windowState === "maximized") filling = true;
      change({ windowState });
      if (windowState === "normal" && filling) change({ windowState: "maximized" });
    },
    async setMinimumSize({ width, height }) {
      const { scaleFactor } = host.displays()[0]!;
      const pixels: Size = {
        width: Math.round(width * scaleFactor),
        height: Math.round(height * scaleFactor),
      };
      (await host.nativeWindow(page))?.setMinimumSize(pixels);
    },
    // A window must have its state before it comes to the front. Otherwise a maximised one that was minimised
    // would come back in its smaller size.
    front(isAsked) {
      void last
        .then(() => session.send("Page.bringToFront"))
        .then(async () => isAsked && (await host.nativeWindow(page))?.activate())
        .catch(() => {});
    },
  };
}

/** Whether a window fills the display. Placed by its corner, it would push its title bar off the screen. */
export function fills({ x, y, width = 0, height = 0 }: Partial<Rect>, { workArea }: Display): boolean {
  const atCorner = (x ?? workArea.x) <= workArea.x && (y ?? workArea.y) <= workArea.y;
  return atCorner && width >= workArea.width && height >= workArea.height;
}

/** Not while the page goes anywhere: a navigation that overtakes these commands can crash its process. */
export async function placeInMemory(session: Session, first: Partial<Rect>): Promise<Placement> {
  let drawn: Partial<Rect> = {};
  const draw = async ({ width, height }: Partial<Rect>) => {
    if (width === drawn.width && height === drawn.height) return;
    drawn = { width, height };
    await session.send("Emulation.setDeviceMetricsOverride", {
      ...drawn,
      deviceScaleFactor: 1,
      mobile: false,
    });
  };
  // Without a display there is no other window, so the page always has the focus.
  await Promise.all([draw(first), session.send("Emulation.setFocusEmulationEnabled", { enabled: true })]);
  return {
    setBounds: (bounds) => void draw(bounds).catch(() => {}),
    setState() {},
    setMinimumSize() {},
    front() {},
  };
}
