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
/**
 * How long a window is held back until its page is there. On a very busy computer that takes over ten
 * seconds. If it never comes, the user can at least close an empty window.
 */
const LONGEST_HOLD_MS = 30_000;
const KEEP_AWAY_MS = 200;
const KEEP_AWAY_TIMES = 50;
const ICON_SIZES = [16, 32, 64];
const connection = connectToX(display);
/** Drawn only once a window is held back: drawing takes a while, in which the first would slip through. */
let icon: IconPixels[] | undefined;
/** The windows that are being dressed, so that of two that open at once neither is taken twice. */
const taken = new Set<number>();
/** Aborted when the browser has ended, for all that still wait for one of its windows. */
let browser = new AbortController();
/** How many windows are awaited, to be dressed as they come. */
let awaited = 0;
/** The dressed windows that are still there. */
const dressed = new Set<number>();
let withdrawn: Promise<number | null> = Promise.resolve(null);
const undo = new Map<number, { show(): void; uncover(): void; release(): void }>();

async function dress(x: XConnection, { id, name, tone, cover }: Dress): Promise<number | null> {
  // The window is found by its class, which the browser makes of the address that it opens on.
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
    // All earlier questions for its class are answered by now. The number must be free again, as the next
    // browser uses the same ones.
    taken.delete(window);
    icon ??= ICON_SIZES.map((size) => drawIcon(marks.icon, size));
    corrections.push(keepIcon(x, window, icon));
  });
  void Promise.all([isDressed, Promise.race([show.promise, setTimeout(LONGEST_HOLD_MS)])]).then(letGo);
  return window;
}

/** Whether the app's own browser has made the window, and not that of a second copy of the app. */
const isOurs = (x: XConnection, window: number) => [...dressed].some((one) => x.areOfOneOwner(window, one));

/** Watches for the next window with tabs, which no window manager may get to see. */
async function lookOut(x: XConnection): Promise<void> {
  const [before] = await Promise.all([listWindows(x), x.extension("shape")]);
  const aside = new Map<number, () => void>();
  // Each new window is put aside at once. On a busy computer, it would be in the taskbar before its role is
  // known.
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
  // Once the server answers this, it has carried out all requests before it.
  await listWindows(x);
}

/** Goes on hiding the window. The browser shows it, without a shape, some time after it has made it. */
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
