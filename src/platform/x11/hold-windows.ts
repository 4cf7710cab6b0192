/** Windows of another program that lie in windows of ours. */
import type { XConnection } from "./connection.ts";

/** Puts a window into another one, which holds it until it is put elsewhere. */
export type HoldWindow = (window: number, holder: number) => void;

export function holdWindows(x: XConnection): HoldWindow {
  const holders = new Map<number, number>();

  function put(window: number): void {
    x.send((client) => {
      client.ReparentWindow(window, holders.get(window)!, 0, 0);
      client.MapWindow(window);
    });
  }

  // A slow window manager may frame a window only after it was taken away, and then gives it up onto the screen.
  x.onEvent(({ name, wid, parent }) => {
    if (name === "ReparentNotify" && parent === x.root && holders.has(wid)) put(wid);
  });

  return (window, holder) => {
    if (!holders.has(window)) x.watchEnd(window, () => holders.delete(window));
    holders.set(window, holder);
    put(window);
  };
}
