/**
 * Finds what of the app lies over a web page. That page may be shown in a window of its own, which covers all
 * elements, so it is told which areas to leave free. What floats over the whole app is a child of the body
 * and is found there. What floats inside a screen is registered with `coversPages`.
 */
import type { Cover } from "../../../common/contract/records/web-view.ts";

/** The backdrop of a dialog. Nothing behind it can be used until the dialog is answered. */
const MODAL = ".t-scrim, .t-sheet-scrim";

const inScreens = new Set<Element>();
const followers = new Set<() => void>();

/**
 * Registers an element that covers web pages whenever it is visible. If it has no background of its own, its
 * children count in its place.
 */
export function coversPages(element: Element): void {
  inScreens.add(element);
  for (const follow of followers) follow();
}

/** `changed` is called whenever something else may cover `page`. Returns the function that says what does. */
export function followCovers(page: Element, changed: () => void) {
  const followed = new Set<Element>();
  const sizes = new ResizeObserver(changed);
  const looks = new MutationObserver(changed);

  function follow(): void {
    for (const element of [...document.body.children, ...inScreens]) {
      if (followed.has(element) || element.contains(page)) continue;
      followed.add(element);
      sizes.observe(element);
      looks.observe(element, { attributes: true, attributeFilter: ["class", "style", "hidden"] });
    }
    for (const element of followed) {
      if (element.isConnected || inScreens.has(element)) continue;
      followed.delete(element);
      sizes.unobserve(element);
    }
    changed();
  }
  new MutationObserver(follow).observe(document.body, { childList: true });
  followers.add(follow);
  // What has faded away covers nothing any more.
  for (const end of ["transitionend", "animationend"])
    document.addEventListener(end, ({ target }) => followed.has(target as Element) && changed());
  follow();

  return (): { covers: Cover[]; isBehind: boolean } => {
    const shown = [...followed].filter((element) => isAbove(element, page));
    const covers = shown.flatMap(boxesOf).map(coverOf).filter(Boolean) as Cover[];
    return { covers, isBehind: shown.some((element) => element.matches(MODAL)) };
  };
}

/**
 * The app's frame is a child of the body too, but has no layer above the page. An element inside a screen
 * lies behind a page in full screen, unless it belongs to that page.
 */
function isAbove(element: Element, page: Element): boolean {
  const isInFront =
    inScreens.has(element) && (page.parentElement !== document.body || page.contains(element));
  const floats = isInFront || Number(getComputedStyle(element).zIndex) >= lowestLayer();
  return floats && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}

const lowestLayer = () => Number(getComputedStyle(document.documentElement).getPropertyValue("--z-dialog"));

function boxesOf(element: Element): Element[] {
  const hasLook = getComputedStyle(element).backgroundColor !== "rgba(0, 0, 0, 0)";
  return hasLook && !element.matches(MODAL) ? [element] : [...element.children];
}

/** An element of one pixel is there for screen readers only. */
function coverOf(element: Element): Cover | null {
  const { x, y, width, height } = element.getBoundingClientRect();
  const radius = Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0;
  return width > 1 && height > 1 ? { x, y, width, height, radius } : null;
}
