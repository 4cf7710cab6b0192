/** The system's window around a browser page, for what the DevTools protocol can't set. Only X11 lets another process in. */
import type { Size } from "../desktop.ts";
import type { XDisplay } from "../x11/connection.ts";
import { coverWindow, findWindow, keepMinimumSize, setWindowClass } from "../x11/window-hints.ts";
import { WINDOW_CLASS } from "./browser-process.ts";

export interface NativeWindow {
  /** In pixels. */
  setMinimumSize(size: Size): void;
  /** The window has painted its own page. */
  uncover(): void;
  release(): void;
}

export interface NativeWindows {
  /**
   * Finds the window that opens on the blank page of this name, and gives it the app's class. With `cover`, it shows
   * only that colour at first. Null where that can't be done.
   */
  claim(name: string, cover?: string): Promise<NativeWindow | null>;
}

const LONGEST_COVER_MS = 3000;

export function createNativeWindows(xDisplay: XDisplay): NativeWindows {
  return {
    async claim(name, cover) {
      const x = await xDisplay.connect();
      if (!x) return null;
      // The browser makes a window's class of the address that it opens on.
      const window = await findWindow(x, async (one) =>
        (await x.readProperty(one, "WM_CLASS")).includes(name),
      );
      if (!window) return null;
      const uncover = cover ? coverWindow(x, window, cover) : () => {};
      const limit = setTimeout(uncover, LONGEST_COVER_MS).unref();
      await setWindowClass(x, window, WINDOW_CLASS);
      let stopKeeping = () => {};
      return {
        setMinimumSize(size) {
          stopKeeping();
          stopKeeping = keepMinimumSize(x, window, size);
        },
        uncover() {
          clearTimeout(limit);
          uncover();
        },
        release: () => stopKeeping(),
      };
    },
  };
}
