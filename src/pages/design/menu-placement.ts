import type { Point, Size } from "../../common/contract/records/geometry.ts";
import { fitsAbove, fitsBelow, GAP, placeInWindow, sizeOf } from "./placement.ts";

/** "over" lays the checked choice right over the anchor. */
export type MenuPlacement = "bottom-start" | "bottom-end" | "top-start" | "top-end" | "over";

interface Spot {
  left: number;
  top: number;
  /** The point the menu grows from, as a transform origin. */
  origin: string;
}

/** The menu's border and padding: by this much it reaches past its items. */
const INSET = 5;
const SUBMENU_GAP = 2;
const NARROWEST_OVER = 180;

export function placeAtPoint(menu: HTMLElement, { x, y }: Point): void {
  const { width, height } = sizeOf(menu);
  const toLeft = x + width > innerWidth - GAP;
  const above = !fitsBelow(y, height);
  put(menu, {
    left: toLeft ? x - width : x,
    top: above ? y - height : y,
    origin: `${above ? "bottom" : "top"} ${toLeft ? "right" : "left"}`,
  });
}

export function placeAtAnchor(menu: HTMLElement, anchor: Element, placement: MenuPlacement): void {
  const box = anchor.getBoundingClientRect();
  put(menu, placement === "over" ? spotOver(box, menu) : spotNextTo(box, sizeOf(menu), placement));
}

/** A submenu: to the right of its item, or to the left where there is no room. */
export function placeBeside(menu: HTMLElement, item: Element): void {
  const { left, right, top } = item.getBoundingClientRect();
  const { width } = sizeOf(menu);
  const toLeft = right + SUBMENU_GAP + width > innerWidth - GAP;
  put(menu, {
    left: toLeft ? left - SUBMENU_GAP - width : right + SUBMENU_GAP,
    top: top - INSET,
    origin: `top ${toLeft ? "right" : "left"}`,
  });
}

function put(menu: HTMLElement, spot: Spot): void {
  placeInWindow(menu, spot);
  menu.style.setProperty("--origin", spot.origin);
}

function spotOver(anchor: DOMRect, menu: HTMLElement): Spot {
  // Set before the height is measured, since the width decides where labels wrap.
  menu.style.minWidth = `${Math.max(anchor.width + 2 * INSET, NARROWEST_OVER)}px`;
  const item =
    menu.querySelector<HTMLElement>('[aria-checked="true"]') ??
    menu.querySelector<HTMLElement>(".t-menu__item");
  const offset = item ? menu.clientTop + item.offsetTop + item.offsetHeight / 2 : menu.offsetHeight / 2;
  return {
    left: anchor.left - INSET,
    top: anchor.top + anchor.height / 2 - offset,
    origin: `${Math.round(anchor.width / 2)}px ${Math.round(offset)}px`,
  };
}

function spotNextTo(anchor: DOMRect, { width, height }: Size, placement: MenuPlacement): Spot {
  const atEnd = placement.endsWith("-end");
  const above = placement.startsWith("top-")
    ? fitsAbove(anchor.top - GAP, height)
    : !atEnd && !fitsBelow(anchor.bottom + GAP, height);
  return {
    left: atEnd ? anchor.right - width : anchor.left,
    top: above ? anchor.top - height - GAP : anchor.bottom + GAP,
    origin: `${above ? "bottom" : "top"} ${atEnd ? "right" : "left"}`,
  };
}
