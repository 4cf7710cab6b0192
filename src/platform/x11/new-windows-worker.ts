/**
 * Dresses each of the browser's windows before it is on the screen. The main process can't: it is busiest when windows
 * open, and a taskbar would show the browser's own name for them meanwhile.
 */
import { setTimeout } from "node:timers/promises";
import { parentPort, workerData } from "node:worker_threads";
import { connectToX, type XConnection } from "./connection.ts";
import type { Dress, FromNewWindows, ToNewWindows } from "./new-windows.ts";
import {
  correctTitle,
  coverWindow,
  findWindow,
  listWindows,
  setWindowClass,
  withdrawWindow,
} from "./window-hints.ts";

const { display, windowClass }: { display: string; windowClass: string } = workerData;
const answer = (message: FromNewWindows) => parentPort!.postMessage(message);
const KEEP_AWAY_MS = 200;
const KEEP_AWAY_TIMES = 50;
const connection = connectToX(display);
const undo = new Map<number, { uncover(): void; release(): void }>();

async function dress(x: XConnection, { id, name, cover }: Dress): Promise<number | null> {
  // The browser makes a window's class of the address that it opens on.
  const window = await findWindow(x, async (one) => (await x.readProperty(one, "WM_CLASS")).includes(name));
  if (window === null) return null;
  undo.set(id, {
    uncover: cover ? coverWindow(x, window, cover) : () => {},
    // Until a page has a title, the browser calls its window by the address.
    release: correctTitle(x, window, windowClass),
  });
  await setWindowClass(x, window, windowClass);
  return window;
}

/** Of the windows with tabs, the next one that comes. */
async function withdraw(x: XConnection): Promise<number | null> {
  const before = await listWindows(x);
  const window = await findWindow(
    x,
    async (one) =>
      !before.includes(one) &&
      String(await x.readProperty(one, "WM_WINDOW_ROLE")) === "browser" &&
      (await x.readProperty(one, "WM_CLASS")).includes(windowClass),
  );
  if (window !== null) {
    await withdrawWindow(x, window);
    void keepAway(x, window);
  }
  return window;
}

/** The browser shows it, without a shape, at some moment after it has made it. */
async function keepAway(x: XConnection, window: number): Promise<void> {
  for (let times = 0; times < KEEP_AWAY_TIMES; times++) {
    await setTimeout(KEEP_AWAY_MS);
    x.send((client) => client.UnmapWindow(window));
  }
}

parentPort!.on("message", async (message: ToNewWindows) => {
  const { id } = message;
  if (message.kind === "uncover") return undo.get(id)?.uncover();
  if (message.kind === "release") {
    undo.get(id)?.release();
    undo.delete(id);
    return;
  }
  const x = await connection;
  if (x && message.kind === "withdraw") answer({ id, window: await withdraw(x) });
  else answer({ id, window: x && message.kind === "dress" ? await dress(x, message) : null });
});
