/** The system's window around a browser page, for what the DevTools protocol can't set. Only X11 lets another process in. */
import type { Look, Size } from "../desktop.ts";
import type { XDisplay } from "../x11/connection.ts";
import type { NewWindows } from "../x11/new-windows.ts";
import { activateWindow, keepAbove, keepMinimumSize, setTitleBarTone } from "../x11/window-hints.ts";

export interface NativeWindow {
  readonly id: number;
  /** Keeps this window above `parent`, so that the user can't lose it behind that one. */
  keepAbove(parent: NativeWindow): Promise<void>;
  /** Brings the window to the front, also from another desktop. */
  activate(): Promise<void>;
  /** In pixels. */
  setMinimumSize(size: Size): void;
  setTone(tone: Look["tone"]): void;
  /** To be called when the window has its own page, and with that its name. */
  show(): void;
  /** To be called when the window has painted its own page. */
  uncover(): void;
  release(): void;
}

const LONGEST_COVER_MS = 3000;

/**
 * Finds the window that opens on the blank page of this name, and gives it the app's class and tone. With `cover`, it
 * shows only that colour at first. Null where that can't be done.
 */
export async function claimWindow(
  { xDisplay, newWindows }: { xDisplay: XDisplay; newWindows: NewWindows },
  wanted: Parameters<NewWindows["dress"]>[0],
): Promise<NativeWindow | null> {
  const found = await newWindows.dress(wanted);
  const x = found && (await xDisplay.connect());
  if (!x) return null;
  const limit = setTimeout(found.uncover, LONGEST_COVER_MS).unref();
  let stopKeeping = () => {};
  return {
    id: found.window,
    activate: () => activateWindow(x, found.window),
    keepAbove: (parent) => keepAbove(x, found.window, parent.id),
    setMinimumSize(size) {
      stopKeeping();
      stopKeeping = keepMinimumSize(x, found.window, size);
    },
    setTone: (tone) => void setTitleBarTone(x, found.window, tone),
    show: found.show,
    uncover() {
      clearTimeout(limit);
      found.uncover();
    },
    release() {
      stopKeeping();
      found.release();
    },
  };
}
