/** macOS's window buttons don't grow with a page, so the dashboard says where its toolbar's middle is. */
import type { AppWindow, Page, Point } from "../../../../platform/desktop.ts";

/** Centred on a toolbar of 44 points. */
export const DEFAULT_BUTTON_POSITION: Point = { x: 10, y: 15 };

const BUTTON_RADIUS = 7;
const LOWEST_CENTER = 60;

/** Returns the function that takes the page's reports. The buttons follow the page's zoom by themselves. */
export function installWindowButtonAlignment(
  window: Pick<AppWindow, "setWindowButtonPosition">,
  page: Pick<Page, "onZoomChange" | "zoomLevel">,
): (center: unknown) => void {
  let lastCenter: unknown = null;

  function align(center: unknown): void {
    const position = buttonPosition(center, 1.2 ** page.zoomLevel());
    if (!position) return;
    lastCenter = center;
    window.setWindowButtonPosition(position);
  }

  page.onZoomChange(() => align(lastCenter));
  return align;
}

/** `center` is in the page's own pixels, and null asks for the usual place. No position for anything else. */
function buttonPosition(center: unknown, zoom: number): Point | null {
  if (center === null) return DEFAULT_BUTTON_POSITION;
  const fits = typeof center === "number" && center >= BUTTON_RADIUS && center <= LOWEST_CENTER;
  return fits
    ? { ...DEFAULT_BUTTON_POSITION, y: Math.max(0, Math.round(center * zoom - BUTTON_RADIUS)) }
    : null;
}
