/**
 * Puts the windows of browsers with pages of other sites into the app's windows. It is a thread, since keys and moves go
 * through here, and the main process may be busy.
 */
import { parentPort, workerData } from "node:worker_threads";
import type { XEvent } from "x11";
import type { KeyPattern } from "../keys.ts";
import { connectToX, type XConnection } from "./connection.ts";
import { holdWindows } from "./hold-windows.ts";
import { followLayout } from "./keyboard.ts";
import { PageWindow, type Surroundings } from "./page-window.ts";
import type { NewsOfPageWindows, ToPageWindows } from "./page-windows.ts";
import type { Answer } from "./thread.ts";
import { findWindow, parentOf } from "./window-hints.ts";

/** The windows of one browser. Each new one is kept off the screen until it is asked for. */
interface Browser {
  /** The browser's first window. By it, the server tells whether another window is the same browser's. */
  first: number;
  /** Windows that nobody has asked for yet, the oldest first. `stop` ends the watch for their title. */
  free: Map<number, { isOnShelf: Promise<void>; stop(): void }>;
  asked: Set<{ title: string; take(window: number | null | Promise<number>): void }>;
}

const { display }: { display: string } = workerData;
const tell = (message: Answer<boolean> | NewsOfPageWindows) => parentPort!.postMessage(message);
const connection = connectToX(display).then((x) => x && prepare(x));
const browsers = new Map<number, Browser>();
const pages = new Map<number, Promise<PageWindow | null>>();
/** The windows that are still awaited, by the page that they are for. */
const asked = new Map<number, { take(window: null): void }>();
const HAS_NEW_OWNER = 1;
/** The width of windows that the browser makes for itself. One for a page begins at another width. */
const HELPER_WIDTH = 10;
const TITLE_MS = 30_000;
let appKeys: readonly KeyPattern[] = [];

async function prepare(x: XConnection): Promise<Surroundings | null> {
  const [shape, input, layout] = await Promise.all([
    x.extension("shape"),
    x.extension("xinput"),
    followLayout(x),
  ]);
  if (!shape) return null;
  x.watchNewWindows((window, event) => {
    const browser = [...browsers.values()].find(({ first }) => x.areOfOneOwner(window, first));
    if (browser && isPages(event)) keep(surroundings, browser, window);
  });
  void followClipboard(x);
  const [hold, shelf] = [holdWindows(x), makeShelf(x)];
  const surroundings = { x, shape, input, hold, shelf, appKeys: () => appKeys, layout };
  return surroundings;
}

async function followClipboard(x: XConnection): Promise<void> {
  const [fixes, clipboard] = await Promise.all([x.extension("fixes"), x.atom("CLIPBOARD")]);
  fixes?.SelectSelectionInput(x.root, clipboard, HAS_NEW_OWNER);
  x.onEvent((event) => {
    if (event.name !== "SelectionNotify" || event.selection !== clipboard) return;
    for (const [id, { first }] of browsers)
      if (x.areOfOneOwner(event.owner, first)) tell({ kind: "copied", id });
  });
}

/**
 * Makes the window in which pages lie that nobody sees. A page only goes on drawing, for the agent that uses
 * it, in a window that is shown. This one is tiny, since a desktop like GNOME's keeps a picture of all of it.
 * A page in it draws at its own size.
 */
function makeShelf(x: XConnection): number {
  const shelf = x.newId();
  x.send((client) => {
    client.CreateWindow(shelf, x.root, -32_000, -32_000, 1, 1, 0, 0, 0, 0, { overrideRedirect: 1 });
    client.MapWindow(shelf);
  });
  return shelf;
}

/** Whether a new window is a page's. Lists and tooltips come without the window manager, and stay. */
const isPages = ({ overrideRedirect, width }: XEvent) => !overrideRedirect && width !== HELPER_WIDTH;

async function putOnShelf({ x, hold, shelf }: Surroundings, window: number): Promise<void> {
  x.send((client) => client.ChangeWindowAttributes(window, { overrideRedirect: 1 }));
  const isIn = parentOf(x, window);
  // The window manager may know the window already, and would leave an empty frame. So it is told that the
  // window is hidden.
  x.send((client) => {
    client.UnmapWindow(window);
    const unmapped = { name: "UnmapNotify", event: x.root, wid: window };
    client.SendEvent(x.root, 0, 0x180000, unmapped);
  });
  hold(window, shelf);
  const frame = await isIn;
  if (!frame || frame === x.root) return;
  // Before the manager removes its frame, it hides the window or puts it back onto the screen. So the window
  // is put on the shelf once more afterwards.
  await new Promise<void>((ended) => void x.watchEnd(frame, ended));
  hold(window, shelf);
}

/** Keeps a new window until it is known whose page is in it. */
function keep(around: Surroundings, browser: Browser, window: number): void {
  const { x } = around;
  const isOnShelf = putOnShelf(around, window);
  const stops = ["WM_NAME", "_NET_WM_NAME"].map((name) =>
    x.watchProperty(window, name, () => void match(x, browser)),
  );
  stops.push(x.watchEnd(window, () => browser.free.delete(window)));
  browser.free.set(window, {
    isOnShelf,
    stop() {
      for (const stop of stops) stop();
    },
  });
  void match(x, browser);
}

async function match(x: XConnection, { free, asked }: Browser): Promise<void> {
  for (const [window, { isOnShelf, stop }] of free) {
    const title = String(await x.readProperty(window, "WM_NAME"));
    // A window that a page has opened may have any title, and may get it late. Once no window is awaited by
    // its title, such a window is the oldest one.
    const hasNamed = [...asked].some((one) => one.title);
    const [oldest] = free.keys();
    const one = [...asked].find((ask) => (hasNamed ? ask.title === title : window === oldest));
    if (!one || !free.delete(window)) continue;
    stop();
    asked.delete(one);
    one.take(isOnShelf.then(() => window));
  }
}

async function findBrowser(around: Surroundings, id: number, name: string): Promise<boolean> {
  const { x } = around;
  const first = await findWindow(x, async (one) => (await x.readProperty(one, "WM_CLASS")).includes(name));
  if (first === null) return false;
  const browser: Browser = { first, free: new Map(), asked: new Set() };
  browsers.set(id, browser);
  // The first window only opens the others.
  void putOnShelf(around, first);
  // The server reports this before it gives the browser's number to the next program that starts.
  x.watchEnd(first, () => {
    browsers.delete(id);
    for (const { take } of browser.asked) take(null);
    tell({ kind: "ended", id });
  });
  return true;
}

async function takePage(message: ToPageWindows & { kind: "page" }): Promise<PageWindow | null> {
  const { id, browser: browserId, size, title } = message;
  const around = await connection;
  const browser = browsers.get(browserId);
  if (!around || !browser) return null;
  const found = Promise.withResolvers<number | null>();
  const ask = { title, take: found.resolve };
  browser.asked.add(ask);
  asked.set(id, ask);
  const limit = setTimeout(ask.take, TITLE_MS, null);
  void match(around.x, browser);
  const window = await found.promise;
  clearTimeout(limit);
  asked.delete(id);
  browser.asked.delete(ask);
  // The request may have kept another window from being matched.
  void match(around.x, browser);
  if (window === null) return null;
  return new PageWindow(around, window, size, {
    pressed: (at) => tell({ kind: "pressed", id, at }),
    escaped: () => tell({ kind: "escaped", id }),
    lost() {
      pages.delete(id);
      tell({ kind: "lost", id });
    },
  });
}

parentPort!.on("message", async (message: ToPageWindows) => {
  if (message.kind === "keys") {
    appKeys = message.keys;
    return;
  }
  const { id } = message;
  if (message.kind === "leave") {
    for (const page of pages.values()) void page.then((one) => one?.leave(message.window));
    const x = (await connection)?.x;
    // Once the server answers, it has done all that it was asked before.
    await x?.request((client, done) => client.GetGeometry(x.root, done));
    return tell({ id, answer: true });
  }
  if (message.kind === "browser") {
    const around = await connection;
    return tell({ id, answer: around !== null && (await findBrowser(around, id, message.name)) });
  }
  if (message.kind === "page") {
    const taken = takePage(message);
    pages.set(id, taken);
    return tell({ id, answer: (await taken) !== null });
  }
  // A page that is closed before it has run never gets its window.
  if (message.kind === "release") asked.get(id)?.take(null);
  const page = await pages.get(id);
  if (message.kind === "show") page?.show(message.place);
  else if (message.kind === "hide") page?.hide();
  else if (message.kind === "keyboard") void page?.setKeyboard(message.on);
  else if (message.kind === "rest") void page?.setResting(message.on);
  else if (message.kind === "full-screen") void page?.setFullScreen(message.on);
  else {
    page?.release();
    pages.delete(id);
  }
});
