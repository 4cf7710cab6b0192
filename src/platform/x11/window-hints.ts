/** What a window manager is told about a window that another process, the browser, has made. */
import type { Size } from "../desktop.ts";
import type { XConnection } from "./connection.ts";

const FIND_MS = 30_000;

/** The layout of `WM_NORMAL_HINTS`, in bytes. */
const HINTS = { length: 72, flags: 0, minWidth: 20, minHeight: 24 };
const HAS_MIN_SIZE = 1 << 4;

/** Waits for the window whose `WM_CLASS` holds this text. Null when no window manager lists one. */
export function findWindow(x: XConnection, classText: string): Promise<number | null> {
  return new Promise((resolve) => {
    const stopWatching = x.watchProperty(x.root, "_NET_CLIENT_LIST", search);
    const timer = setTimeout(finish, FIND_MS, null).unref();
    void search();

    async function search(): Promise<void> {
      const list = await x.readProperty(x.root, "_NET_CLIENT_LIST");
      for (let at = list.length - 4; at >= 0; at -= 4) {
        const window = list.readUInt32LE(at);
        if ((await x.readProperty(window, "WM_CLASS")).includes(classText)) return finish(window);
      }
    }

    function finish(window: number | null): void {
      stopWatching();
      clearTimeout(timer);
      resolve(window);
    }
  });
}

/** The name by which taskbars group the window and find its icon. */
export function setWindowClass(x: XConnection, window: number, name: string): Promise<void> {
  const data = Buffer.from(`${name.toLowerCase()}\0${name}\0`, "latin1");
  return x.writeProperty(window, "WM_CLASS", { type: "STRING", format: 8, data });
}

/** `size` is in pixels. The owner writes its own hints anew as the window changes, so they are corrected each time. */
export function keepMinimumSize(x: XConnection, window: number, { width, height }: Size): () => void {
  async function correct(): Promise<void> {
    const found = await x.readProperty(window, "WM_NORMAL_HINTS");
    const data = Buffer.concat([found], HINTS.length);
    data.writeUInt32LE(data.readUInt32LE(HINTS.flags) | HAS_MIN_SIZE, HINTS.flags);
    data.writeUInt32LE(width, HINTS.minWidth);
    data.writeUInt32LE(height, HINTS.minHeight);
    if (data.equals(found)) return;
    await x.writeProperty(window, "WM_NORMAL_HINTS", { type: "WM_SIZE_HINTS", format: 32, data });
  }
  const stop = x.watchProperty(window, "WM_NORMAL_HINTS", correct);
  void correct();
  return stop;
}
