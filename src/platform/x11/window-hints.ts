/** What a window manager is told about a window that another process, the browser, has made. */
import { setTimeout as sleep } from "node:timers/promises";
import type { XEvent } from "x11";
import type { IconPixels, Look, Size } from "../desktop.ts";
import { cardinals, type XConnection } from "./connection.ts";

const FIND_MS = 30_000;
const KEEP_MS = 200;
const KEEP_TIMES = 50;
const LARGEST = 16_384;
const AS_PARENT = 0;
const ADD_STATE = 1;
const SHAPE_SET = 0;
const SHAPE_BOUNDING = 0;

/** The layout of `WM_NORMAL_HINTS`, in bytes. */
const HINTS = { length: 72, flags: 0, minWidth: 20, minHeight: 24 };
const HAS_MIN_SIZE = 1 << 4;

/** The events that a window manager listens for on the root window. */
const TO_WINDOW_MANAGER = 0x180000;
/** Who asks for a window: the user. What its program asks for by itself, a window manager may refuse. */
const BY_USER = 2;

/** The windows that the window manager looks after, the newest first. */
export async function listWindows(x: XConnection): Promise<number[]> {
  const list = await x.readProperty(x.root, "_NET_CLIENT_LIST");
  return Array.from({ length: list.length / 4 }, (_, at) => list.readUInt32LE(at * 4)).reverse();
}

/**
 * Whether a window has the keyboard. To be asked before that is given to another one, since the user may have
 * gone to another program.
 */
export async function hasKeyboard(x: XConnection, window: number): Promise<boolean> {
  const holder = await x.request<{ focus: number }>((client, done) => client.GetInputFocus(done));
  return holder?.focus === window;
}

export async function hasWindowManager(x: XConnection): Promise<boolean> {
  return (await x.readProperty(x.root, "_NET_SUPPORTING_WM_CHECK")).length > 0;
}

/**
 * Waits for a window that `isWanted` accepts. A new one is usually found before it is on the screen. Null
 * when none comes in time, and when `givenUp` is aborted.
 */
export function findWindow(
  x: XConnection,
  isWanted: (window: number) => Promise<boolean>,
  givenUp?: AbortSignal,
): Promise<number | null> {
  return new Promise((resolve) => {
    const watches = [x.watchProperty(x.root, "_NET_CLIENT_LIST", search), x.watchNewWindows(watch)];
    const timer = setTimeout(finish, FIND_MS, null).unref();
    givenUp?.addEventListener("abort", () => finish(null));
    void search();

    async function look(window: number): Promise<boolean> {
      const isFound = await isWanted(window);
      if (isFound) finish(window);
      return isFound;
    }

    async function search(): Promise<void> {
      for (const window of await listWindows(x)) if (await look(window)) return;
    }

    /** A program tells what a window is only after it has made it, so these properties are watched. */
    function watch(window: number): void {
      for (const name of ["WM_CLASS", "WM_WINDOW_ROLE"])
        watches.push(x.watchProperty(window, name, () => void look(window)));
      void look(window);
    }

    function finish(window: number | null): void {
      for (const stop of watches.splice(0)) stop();
      clearTimeout(timer);
      resolve(window);
    }
  });
}

/**
 * Keeps a window off the screen and out of the taskbar. If it isn't shown yet, it will come without the
 * window manager and without a shape. If it is minimised, it is hidden already, so the manager has to be
 * told.
 */
export async function withdrawWindow(x: XConnection, window: number): Promise<void> {
  const shape = await x.extension("shape");
  x.send((client) => {
    client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    shape?.Rectangles(SHAPE_SET, SHAPE_BOUNDING, window, 0, 0, []);
    client.UnmapWindow(window);
    client.SendEvent(x.root, 0, TO_WINDOW_MANAGER, { name: "UnmapNotify", event: x.root, wid: window });
  });
}

/**
 * Moves a window that was only just made to where nothing is shown. It asks the server nothing first, since
 * the window's program is about to show it. The answer puts the window back.
 */
export function putAside(
  x: XConnection,
  { wid: window, x: left, y: top }: Pick<XEvent, "wid" | "x" | "y">,
): () => Promise<void> {
  const holder = x.newId();
  x.send((client) => {
    client.CreateWindow(holder, x.root, 0, 0, 1, 1, 0, AS_PARENT, AS_PARENT, AS_PARENT, {
      overrideRedirect: 1,
    });
    // If this connection breaks, the server would otherwise end the window along with its holder.
    client.ChangeSaveSet(1, window);
    client.ReparentWindow(window, holder, left, top);
  });
  return async () => {
    const [parent, place] = await Promise.all([parentOf(x, window), placeOf(x, window)]);
    x.send((client) => {
      // A slow window manager may have taken the window out of the holder meanwhile.
      if (place && parent === holder) client.ReparentWindow(window, x.root, place.xPos, place.yPos);
      client.ChangeSaveSet(0, window);
      client.DestroyWindow(holder);
    });
  };
}

export const parentOf = async (x: XConnection, window: number) =>
  (await x.request<{ parent: number }>((client, done) => client.QueryTree(window, done)))?.parent;

const placeOf = (x: XConnection, window: number) =>
  x.request<{ xPos: number; yPos: number }>((client, done) => client.GetGeometry(window, done));

/** Hides what a window draws behind one colour, "#rrggbb", until the answer is called. Keys and clicks still reach it. */
export function coverWindow(x: XConnection, window: number, colour: string): () => void {
  const cover = x.newId();
  const backgroundPixel = Number.parseInt(`ff${colour.slice(1, 7)}`, 16);
  x.send((client) => {
    client.CreateWindow(cover, window, 0, 0, LARGEST, LARGEST, 0, AS_PARENT, AS_PARENT, AS_PARENT, {
      backgroundPixel,
    });
    client.MapWindow(cover);
    // The window shows this colour once the cover is gone, until its program has drawn it again.
    client.ChangeWindowAttributes(window, { backgroundPixel });
  });
  return () => x.send((client) => client.DestroyWindow(cover));
}

/** What the browser calls a window whose page has no title yet: by its address, with or without the scheme. */
const ADDRESS = /^(_?text\/html|data:|about:|[\w.-]+\.invalid\b)/;

/** Puts this title in the place of an address, now and at each change, until the answer is called. */
export function correctTitle(x: XConnection, window: number, title: string): () => void {
  const stops = ["WM_NAME", "_NET_WM_NAME"].map((property) => {
    async function correct(): Promise<void> {
      if (!ADDRESS.test(String(await x.readProperty(window, property)))) return;
      await x.writeProperty(window, property, { type: "UTF8_STRING", format: 8, data: Buffer.from(title) });
    }
    void correct();
    return x.watchProperty(window, property, correct);
  });
  return () => {
    for (const stop of stops) stop();
  };
}

/**
 * Keeps a window that is not on the screen yet from the window manager, until the answer is called. If its
 * program shows it meanwhile, it appears when it is let go, and the manager then hears what else it was
 * asked.
 */
export async function holdBack(x: XConnection, window: number): Promise<() => Promise<void>> {
  const [parent, place] = await Promise.all([parentOf(x, window), placeOf(x, window)]);
  if (parent !== x.root || !place) return async () => {};
  const isThere = x.follow(window);
  const asked: XEvent[] = [];
  const stop = x.watchRequests(window, (request) => asked.push(request));
  const putBack = putAside(x, { wid: window, x: place.xPos, y: place.yPos });
  return async () => {
    const stateAtom = await x.atom("_NET_WM_STATE");
    stop();
    // These states are set before the window appears. Otherwise the manager would show a maximised window in
    // its smaller size first. The browser sometimes misses that change, and leaves a strip empty.
    const states = asked
      .filter(({ message_type, data }) => message_type === stateAtom && data[0] === ADD_STATE)
      .flatMap(({ data }) => data.slice(1, 3).filter(Boolean));
    if (states.length > 0 && isThere()) {
      const data = cardinals(...new Set(states));
      await x.writeProperty(window, "_NET_WM_STATE", { type: "ATOM", format: 32, data });
    }
    await putBack();
    x.send((client) => {
      for (const request of asked) client.SendEvent(x.root, 0, TO_WINDOW_MANAGER, request);
    });
    void keepListed(x, window, isThere);
  };
}

/**
 * Makes sure that the window manager looks after the window. A slow one only hears now that the window was
 * shown, doesn't find it, and would give it up for good, unseen.
 */
async function keepListed(x: XConnection, window: number, isThere: () => boolean): Promise<void> {
  for (let times = 0; times < KEEP_TIMES; times++) {
    await sleep(KEEP_MS);
    if (!isThere()) return;
    if (!(await listWindows(x)).includes(window)) x.send((client) => client.MapWindow(window));
  }
}

/** The name by which taskbars group the window and find its icon. */
export function setWindowClass(x: XConnection, window: number, name: string): Promise<void> {
  const data = Buffer.from(`${name.toLowerCase()}\0${name}\0`, "latin1");
  return x.writeProperty(window, "WM_CLASS", { type: "STRING", format: 8, data });
}

/** GNOME makes its title bars light or dark by this. Other desktops follow their own theme. */
export function setTitleBarTone(x: XConnection, window: number, tone: Look["tone"]): Promise<void> {
  return x.writeProperty(window, "_GTK_THEME_VARIANT", {
    type: "UTF8_STRING",
    format: 8,
    data: Buffer.from(tone),
  });
}

/** Brings a window to the front that the user has asked for, also from another desktop or with it. */
export async function activateWindow(x: XConnection, window: number): Promise<void> {
  const message_type = await x.atom("_NET_ACTIVE_WINDOW");
  const request = {
    name: "ClientMessage",
    wid: window,
    format: 32,
    message_type,
    data: [BY_USER, 0, 0, 0, 0],
  };
  x.send((client) => client.SendEvent(x.root, 0, TO_WINDOW_MANAGER, request));
}

export function keepAbove(x: XConnection, window: number, parent: number): Promise<void> {
  return x.writeProperty(window, "WM_TRANSIENT_FOR", { type: "WINDOW", format: 32, data: cardinals(parent) });
}

/**
 * Gives a window this icon, one picture in several sizes. Its program writes its own as the page changes, so
 * this replaces it each time.
 */
export function keepIcon(x: XConnection, window: number, icon: IconPixels[]): () => void {
  const argb = ({ rgba }: IconPixels) =>
    Array.from({ length: rgba.length / 4 }, (_, pixel) => {
      const [red, green, blue, alpha] = rgba.subarray(pixel * 4) as unknown as [
        number,
        number,
        number,
        number,
      ];
      return ((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0;
    });
  const data = cardinals(...icon.flatMap((picture) => [picture.size, picture.size, ...argb(picture)]));
  async function correct(): Promise<void> {
    if (data.equals(await x.readProperty(window, "_NET_WM_ICON"))) return;
    await x.writeProperty(window, "_NET_WM_ICON", { type: "CARDINAL", format: 32, data });
  }
  void correct();
  return x.watchProperty(window, "_NET_WM_ICON", correct);
}

/** In pixels. The window's program writes its own hints at each change, so they are corrected each time. */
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
