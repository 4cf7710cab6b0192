import type { PopoverAnchor } from "../../../common/contract/menubar.ts";
import { SMALL_WINDOWS } from "../../../common/contract/small-windows.ts";
import type { Display, Point, Rect } from "../../../platform/desktop.ts";

const { width, height } = SMALL_WINDOWS.menubar;
const SIDE_GAP = 8;
const RIGHT_GAP = 12;
const BAR_GAP = 2;
const TOP_GAP = 6;

/** Beside the click on the tray icon, which may lie at any edge. Without one, in the top right corner. */
export function menubarBounds(
  { workArea: area }: Display,
  click: Point | null,
): { bounds: Rect; anchor: PopoverAnchor } {
  const clamp = (value: number, least: number, most: number) =>
    Math.round(Math.max(least, Math.min(value, most)));
  const [right, bottom] = [area.x + area.width, area.y + area.height];
  const opensUpward = click !== null && click.y > area.y + area.height / 2;
  const wanted = click
    ? { x: click.x - width / 2, y: opensUpward ? click.y - height - BAR_GAP : click.y + BAR_GAP }
    : { x: right - width - RIGHT_GAP, y: area.y + TOP_GAP };
  const x = clamp(wanted.x, area.x + SIDE_GAP, right - width - SIDE_GAP);
  const y = clamp(wanted.y, area.y, bottom - height);
  return {
    bounds: { x, y, width, height },
    anchor: { side: opensUpward ? "bottom" : "top", x: click ? Math.round(click.x - x) : width / 2 },
  };
}
