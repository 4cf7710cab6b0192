/** Small windows that only note what is done to them. */
import type { AppWindow, Page, Rect } from "../../platform/desktop.ts";
import type { PrepareSmallWindow, SmallWindow } from "./small-window.ts";

export interface NotedWindow {
  isOpen: boolean;
  isShown: boolean;
  bounds: Partial<Rect>;
  /** The latest push of each operation. */
  told: Record<string, unknown>;
}

export function notedWindows() {
  const windows: Record<string, NotedWindow> = {};

  function smallWindow(name: string, prepare?: PrepareSmallWindow): SmallWindow {
    const noted: NotedWindow = { isOpen: false, isShown: false, bounds: {}, told: {} };
    windows[name] = noted;
    const page = {
      kind: name,
      isDestroyed: () => false,
      onLoaded: (listener: () => void) => queueMicrotask(listener),
      send: (channel: string, payload: unknown) => Object.assign(noted.told, { [channel]: payload }),
    } as unknown as Page;
    const window = {
      setBounds: (bounds: Partial<Rect>) => Object.assign(noted.bounds, bounds),
      getBounds: () => ({ x: 0, y: 0, width: 0, height: 0, ...noted.bounds }),
      isVisible: () => noted.isShown,
    } as unknown as AppWindow;

    function ensure() {
      if (!noted.isOpen) {
        noted.isOpen = true;
        prepare?.({ window, page });
      }
      return { window, page };
    }
    return {
      current: () => (noted.isOpen ? { window, page } : null),
      ensure,
      isShown: () => noted.isShown,
      show(bounds) {
        ensure();
        noted.isShown = true;
        Object.assign(noted.bounds, bounds);
      },
      hide: () => void Object.assign(noted, { isShown: false }),
      release: () => void Object.assign(noted, { isShown: false, isOpen: false }),
    };
  }
  return { windows, smallWindow };
}
