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
  holdBack,
  listWindows,
  setWindowClass,
  withdrawWindow,
} from "./window-hints.ts";

const { display, windowClass }: { display: string; windowClass: string } = workerData;
const answer = (message: FromNewWindows) => parentPort!.postMessage(message);
/** The page of a very busy computer takes over three seconds. Should it never come, an empty window can at least be closed. */
const LONGEST_HOLD_MS = 6000;
const KEEP_AWAY_MS = 200;
const KEEP_AWAY_TIMES = 50;
const connection = connectToX(display);
/** Of two windows that open at once, each is dressed by itself. */
const taken = new Set<number>();
const undo = new Map<number, { show(): void; uncover(): void; release(): void }>();

async function dress(x: XConnection, { id, name, cover }: Dress): Promise<number | null> {
  // The browser makes a window's class of the address that it opens on.
  const window = await findWindow(x, async (one) => {
    const isWanted = (await x.readProperty(one, "WM_CLASS")).includes(name) && !taken.has(one);
    if (isWanted) taken.add(one);
    return isWanted;
  });
  if (window === null) return null;
  // Until a page has a title, the browser calls its window by the address. No title bar or taskbar may get to see that.
  const letGo = await holdBack(x, window);
  const show = Promise.withResolvers<void>();
  undo.set(id, {
    show: show.resolve,
    uncover: cover ? coverWindow(x, window, cover) : () => {},
    release: correctTitle(x, window, windowClass),
  });
  await setWindowClass(x, window, windowClass);
  // Whoever had asked for its class before has the answer by then, and the next browser uses the same numbers.
  void x.readProperty(window, "WM_CLASS").then(() => taken.delete(window));
  void Promise.race([show.promise, setTimeout(LONGEST_HOLD_MS)]).then(letGo);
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
  if (message.kind === "show" || message.kind === "uncover") return undo.get(id)?.[message.kind]();
  if (message.kind === "release") {
    undo.get(id)?.release();
    undo.delete(id);
    return;
  }
  const x = await connection;
  if (x && message.kind === "withdraw") answer({ id, window: await withdraw(x) });
  else answer({ id, window: x && message.kind === "dress" ? await dress(x, message) : null });
});
