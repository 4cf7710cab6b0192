import type { Page } from "../../../platform/desktop.ts";

const ZOOM_STEP = 0.5;
const ZOOM_MIN = -8;
const ZOOM_MAX = 9;

export function stepZoom(
  action: "in" | "out" | "reset",
  page: Pick<Page, "setZoomLevel" | "zoomLevel">,
): void {
  const wanted = action === "reset" ? 0 : page.zoomLevel() + (action === "in" ? ZOOM_STEP : -ZOOM_STEP);
  page.setZoomLevel(Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, wanted)));
}
