/** A small window as its domain holds it. `host.smallWindow` makes one from a row of `contract/small-windows.ts`. */
import type { AppWindow, Page, Rect } from "../../platform/desktop.ts";

/** Holding one costs nothing: its window and page are made when they are first needed, and again after they closed. */
export interface SmallWindow {
  /** Null while there is no window. */
  current(): OpenSmallWindow | null;
  /** Makes the window, hidden, where there is none. The browser must be ready. */
  ensure(): OpenSmallWindow;
  /** Places the window, and shows it as soon as its page has loaded. */
  show(bounds?: Partial<Rect>): void;
  /** True also while a show waits for the page. */
  isShown(): boolean;
  /** Hides the window, and takes back a show that still waits. */
  hide(): void;
  /**
   * Hides the window and frees its page, which costs some 40 MB. The page can still be answered the request that led
   * here, and a show that follows at once keeps the window.
   */
  release(): void;
}

export interface OpenSmallWindow {
  window: AppWindow;
  page: Page;
}

/** Runs for each new window before its page loads: the place to listen, and to send the state at `page.onLoaded`. */
export type PrepareSmallWindow = (made: OpenSmallWindow) => void;
