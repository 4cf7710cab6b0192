import type { IconShape } from "../../../platform/draw-icon.ts";

/** The app's mark for trays and taskbars, which take no file. It is that of `design/icon.svg`. */
export const APP_ICON: IconShape = {
  colour: [0x53, 0x7f, 0x62],
  corner: 15,
  lineWidth: 7,
  lines: [
    [17, 21, 47, 21],
    [32, 21, 32, 47],
  ],
};
