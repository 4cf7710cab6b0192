/**
 * Dresses each of the browser's windows before it is on the screen. The main process can't: it is busiest when windows
 * open, and a taskbar would show the browser's own name for them meanwhile.
 */
import { setTimeout } from "node:timers/promises";
import { parentPort, workerData } from "node:worker_threads";
import type { IconPixels } from "../desktop.ts";
import { drawIcon } from "../draw-icon.ts";
import { connectToX, type XConnection } from "./connection.ts";
import type { Dress, FromNewWindows, ToNewWindows, WindowMarks } from "./new-windows.ts";
import {
  correctTitle,
  coverWindow,
  findWindow,
  holdBack,
  keepIcon,
  listWindows,
  setWindowClass,
  withdrawWindow,
} from "./window-hints.ts";

const { display, marks }: { display: string; marks: WindowMarks } = workerData;
const { windowClass } = marks;
const answer = (message: FromNewWindows) => parentPort!.postMessage(message);
/** The page of a very busy computer takes over ten seconds. Should it never come, an empty window can at least be closed. */
const LONGEST_HOLD_MS = 30_000;
const KEEP_AWAY_MS = 200;
const KEEP_AWAY_TIMES = 50;
const ICON_SIZES = [16, 32, 64];
const connection = connectToX(display);
/** Drawn only once a window is held back: drawing takes a while, and the first one must not slip through meanwhile. */
let icon: IconPixels[] | undefined;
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
  const corrections = [correctTitle(x, window, windowClass)];
  const show = Promise.withResolvers<void>();
  undo.set(id, {
    show: show.resolve,
    uncover: cover ? coverWindow(x, window, cover) : () => {},
    release() {
      for (const stop of corrections) stop();
    },
  });
  await setWindowClass(x, window, windowClass);
  const isDressed = x.readProperty(window, "WM_CLASS").then(() => {
    // Whoever had asked for its class before has the answer by now, and the next browser uses the same numbers.
    taken.delete(window);
    icon ??= ICON_SIZES.map((size) => drawIcon(marks.icon, size));
    corrections.push(keepIcon(x, window, icon));
  });
  void Promise.all([isDressed, Promise.race([show.promise, setTimeout(LONGEST_HOLD_MS)])]).then(letGo);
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
