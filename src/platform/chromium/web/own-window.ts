/** Shows a page as the browser's own window, which lies inside the app's. */
import type { Rect } from "../../../common/contract/records/geometry.ts";
import type { Listen } from "../../desktop.ts";
import type { Viewer, ViewFrame } from "../../web-view.ts";
import type { PageWindow } from "../../x11/page-windows.ts";
import type { Covering } from "../messages.ts";
import type { Showing } from "./showing.ts";

export interface AppWindows {
  /** The system's window around one of the app's pages, and what the host draws there. Null where none can be had. */
  windowAround(page: number): Promise<({ id: number } & Covering) | null>;
  /** The host has drawn something over a window's pages, or taken it away, or the desktop has another size. */
  onCovered: Listen<[]>;
}

interface OwnWindowParts {
  window: PageWindow;
  /** Shows the page to a viewer that has no window of the system's around it. */
  pictures: Showing;
  /** How many pixels of the screen go to one point of a window now. */
  density(): number;
  host: AppWindows;
  /** Resolves once there is something to show. */
  isPainted(): Promise<unknown>;
  /** Called with whether the page is seen in its window now, or as pictures. */
  changed(isInWindow: boolean): void;
  capture(): Promise<ViewFrame>;
}

/** A page that hangs, or asks the user something itself, gives no picture. */
const PICTURE_MS = 1000;
/** How long to wait for the page's window. It is usually there at once, but not on a very busy computer. */
const LATE_MS = 3000;

export function showOwnWindow(parts: OwnWindowParts): Showing {
  const { window, pictures, density, host, capture } = parts;
  let viewer: Viewer | null = null;
  let isBehind = false;
  /** Behind a dialog, a picture stands in for the window. The window stays until the picture is drawn. */
  let isAway = false;
  let patience: NodeJS.Timeout | undefined;
  /** Whether the page has a window of its own. Null until that is known. */
  let hasWindow: boolean | null = null;
  let isPictured = false;

  const scaled = <Box extends Rect>(box: Box): Box => {
    const pixels = density();
    const [left, top] = [Math.round(box.x * pixels), Math.round(box.y * pixels)];
    const [right, bottom] = [(box.x + box.width) * pixels, (box.y + box.height) * pixels].map(Math.round);
    return { ...box, x: left, y: top, width: right! - left, height: bottom! - top };
  };

  const isLate = () => new Promise<void>((resolve) => void setTimeout(resolve, LATE_MS).unref());

  async function place(next: Viewer): Promise<void> {
    await parts.isPainted();
    if (hasWindow === null) await Promise.race([isKnown, isLate()]);
    const around = next.place && hasWindow ? await host.windowAround(next.place.page) : null;
    if (viewer !== next) return;
    if (isPictured && around) pictures.hide();
    isPictured = !around;
    parts.changed(!isPictured);
    if (!next.place || !around) return pictures.show(next);
    const { x, y, width, height } = scaled(next.place);
    const wasBehind = isBehind;
    isBehind = next.place.isBehind || around.isBehind;
    if (!isBehind) comeBack();
    if (isAway) return;
    const covers = [...next.place.covers, ...around.covers].map((cover) => ({
      ...scaled(cover),
      radius: cover.radius * density(),
    }));
    window.show({ window: around.id, x, y, width, height, covers, isBehind });
    if (!isBehind || wasBehind) return;
    patience = setTimeout(putAway, PICTURE_MS);
    next.draw(await capture());
  }

  function putAway(): void {
    if (!isBehind) return;
    isAway = true;
    window.hide();
  }

  function comeBack(): void {
    clearTimeout(patience);
    isAway = false;
  }

  // The viewer may have gone, or its page closed.
  const placeAgain = async () => {
    if (viewer) await place(viewer).catch(() => {});
  };
  const unfollow = host.onCovered(placeAgain);
  const isKnown = window.isThere.then((isThere) => {
    hasWindow = isThere;
    if (isPictured) void placeAgain();
  });

  return {
    show(next) {
      viewer = next;
      return placeAgain();
    },
    hide() {
      viewer = null;
      isBehind = false;
      comeBack();
      pictures.hide();
      window.hide();
    },
    resized: () => void (isPictured && pictures.resized()),
    scrolled: () => void (isPictured && pictures.scrolled()),
    drawn: putAway,
    setDrawing: (on) => window.setResting(!on),
    setKeyboard: window.setKeyboard,
    close() {
      unfollow();
      comeBack();
      pictures.close();
      window.release();
    },
  };
}
