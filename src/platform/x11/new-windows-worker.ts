/**
 * Dresses each of the browser's windows before it is on the screen. The main process can't: it is busiest when windows
 * open, and a taskbar would show the browser's own name for them meanwhile.
 */
import { setTimeout } from "node:timers/promises";
import { parentPort, workerData } from "node:worker_threads";
import type { IconPixels } from "../desktop.ts";
import { drawIcon } from "../draw-icon.ts";
import { connectToX, type XConnection } from "./connection.ts";
import type { Dress, ToNewWindows, WindowMarks } from "./new-windows.ts";
import type { Answer } from "./thread.ts";
import {
  correctTitle,
  coverWindow,
  findWindow,
  holdBack,
  keepIcon,
  listWindows,
  putAside,
  setTitleBarTone,
  setWindowClass,
  withdrawWindow,
} from "./window-hints.ts";

const { display, marks }: { display: string; marks: WindowMarks } = workerData;
const { windowClass } = marks;
const reply = (message: Answer<number | null>) => parentPort!.postMessage(message);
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
/** Tells those who wait for a window of the browser that it has ended. */
let browser = new AbortController();
/** How many windows are still to come, to be dressed. */
let awaited = 0;
/** Those that are there. */
const dressed = new Set<number>();
let withdrawn: Promise<number | null> = Promise.resolve(null);
const undo = new Map<number, { show(): void; uncover(): void; release(): void }>();

async function dress(x: XConnection, { id, name, tone, cover }: Dress): Promise<number | null> {
  // The browser makes a window's class of the address that it opens on.
  awaited++;
  const { signal } = browser;
  const isWanted = async (one: number) => {
    const fits = (await x.readProperty(one, "WM_CLASS")).includes(name) && !taken.has(one) && !signal.aborted;
    if (fits) taken.add(one);
    return fits;
  };
  const window = await findWindow(x, isWanted, signal);
  awaited--;
  if (window === null) return null;
  dressed.add(window);
  x.watchEnd(window, () => {
    dressed.delete(window);
    taken.delete(window);
    undo.delete(id);
  });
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
  await Promise.all([setWindowClass(x, window, windowClass), setTitleBarTone(x, window, tone)]);
  const isDressed = x.readProperty(window, "WM_CLASS").then(() => {
    // Whoever had asked for its class before has the answer by now, and the next browser uses the same numbers.
    taken.delete(window);
    icon ??= ICON_SIZES.map((size) => drawIcon(marks.icon, size));
    corrections.push(keepIcon(x, window, icon));
  });
  void Promise.all([isDressed, Promise.race([show.promise, setTimeout(LONGEST_HOLD_MS)])]).then(letGo);
  return window;
}

/** Whether the app's own browser has made it, and not that of a second copy. */
const isOurs = (x: XConnection, window: number) => [...dressed].some((one) => x.areOfOneOwner(window, one));

/** Looks out for the next window with tabs, which no window manager may get to see. */
async function lookOut(x: XConnection): Promise<void> {
  const [before] = await Promise.all([listWindows(x), x.extension("shape")]);
  const aside = new Map<number, () => void>();
  // On a busy computer, the window would be in the taskbar before anybody has asked what it is.
  const stop = x.watchNewWindows((made, event) => {
    if (awaited === 0 && !event.overrideRedirect && isOurs(x, made)) aside.set(made, putAside(x, event));
  });
  const found = findWindow(
    x,
    async (one) => {
      if (before.includes(one) || (dressed.size > 0 && !isOurs(x, one))) return false;
      const [role, name] = await Promise.all(
        ["WM_WINDOW_ROLE", "WM_CLASS"].map((property) => x.readProperty(one, property)),
      );
      return String(role) === "browser" && name!.includes(windowClass);
    },
    browser.signal,
  );
  withdrawn = found.then(async (window) => {
    stop();
    for (const [other, putBack] of aside) if (other !== window) putBack();
    if (window === null) return null;
    await withdrawWindow(x, window);
    void keepAway(x, window);
    return window;
  });
  // The server has heard all of this once it answers.
  await listWindows(x);
}

/** The browser shows it, without a shape, at some moment after it has made it. */
async function keepAway(x: XConnection, window: number): Promise<void> {
  const isThere = x.follow(window);
  for (let times = 0; times < KEEP_AWAY_TIMES; times++) {
    await setTimeout(KEEP_AWAY_MS);
    if (!isThere()) return;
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
  if (message.kind === "ended") {
    browser.abort();
    browser = new AbortController();
    return;
  }
  const x = await connection;
  if (x && message.kind === "look-out") await lookOut(x);
  if (x && message.kind === "withdraw") reply({ id, answer: await withdrawn });
  else reply({ id, answer: x && message.kind === "dress" ? await dress(x, message) : null });
});
