import type { ZoomStep } from "../../../common/contract/records/web-view.ts";

/** The zoom levels of a browser. */
const LEVELS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

export function zoomAfter(zoom: number, step: ZoomStep): number {
  if (step === "reset") return 1;
  const next =
    step === "in" ? LEVELS.find((level) => level > zoom) : LEVELS.findLast((level) => level < zoom);
  return next ?? zoom;
}
