/**
 * A window of one browser inside a window of another. Two windows of ours lie around it: a box, which cuts it to the right
 * shape and takes the app's keys, and in that a holder, which has the keyboard for it.
 */
import type { Extensions, XEvent } from "x11";
import type { Point, Rect, Size } from "../../common/contract/records/geometry.ts";
import type { Cover } from "../../common/contract/records/web-view.ts";
import type { KeyPattern } from "../keys.ts";
import { cardinals, type XConnection } from "./connection.ts";
import type { HoldWindow } from "./hold-windows.ts";
import { ANY_MODIFIER, GOES_ON, PageKeyboard, passOn, TO_ELSEWHERE, WAITS } from "./page-keyboard.ts";
import type { WindowPlace } from "./page-windows.ts";

export interface Surroundings {
  x: XConnection;
  shape: Extensions["shape"];
  /** Null on an old server. */
  input: Extensions["xinput"] | null;
  hold: HoldWindow;
  /** The window in which pages lie that nobody sees. */
  shelf: number;
  appKeys(): readonly KeyPattern[];
  /** The number of the user's layout that is on. */
  layout(): number;
}

interface Hears {
  /** `at` is in pixels, from the corner of the page. */
  pressed(at: Point): void;
  /** The user has pressed Escape to leave full screen. */
  escaped(): void;
  lost(): void;
}

/** The buttons whose presses are watched. Not the wheel's, since taking those would swallow its turns. */
const BUTTONS = [1, 2, 3];
const REPLAY_POINTER = 2;
const BUTTON_PRESS = 0x4;
const KEY_PRESS = 0x1;
const KEY_RELEASE = 0x2;
const ENTER = 0x10;
const LEAVE_NOTIFY = 8;
const LEAVE = 0x20;
const STRUCTURE = 0x2_0000;
/**
 * By the number in a program's request: to remove a state (0) or to add it (1). For 2, to turn it over, there
 * is no entry.
 */
const STATE_CHANGES = [false, true];
/** The two shapes of a window: where it is drawn, and where it takes the mouse. */
const [SEEN, PRESSED] = [0, 2];
const EVERYWHERE = [0, 0, 32_767, 32_767];
const NOWHERE = [-1, -1, 1, 1];
/** Where a page in full screen takes the mouse. Its upper edge belongs to the window under it. */
const BELOW_EDGE = [0, 8, 32_767, 32_767];
/** As large as a page can get. */
const LARGEST = 16_384;

export class PageWindow {
  readonly #around: Surroundings;
  readonly #window: number;
  readonly #hears: Hears;
  readonly #box: number;
  readonly #keyboard: PageKeyboard;
  readonly #stops: (() => void)[];
  /** The window that this one lies in, or 0 for the shelf. */
  #parent = 0;
  #unfollowParent = () => {};
  #rect: Rect;
  #parentSize: Size | null = null;
  #shown = "";
  #isBehind = false;
  #isFullScreen = false;
  #lastState = Promise.resolve();

  constructor(around: Surroundings, window: number, { width, height }: Size, hears: Hears) {
    const { x, hold, shelf } = around;
    this.#around = around;
    this.#window = window;
    this.#hears = hears;
    this.#box = x.newId();
    this.#rect = { x: 0, y: 0, width, height };
    const holder = x.newId();
    x.send((client) => {
      // Made in the page's window, the box has its depth, and so has the holder. Between windows of different depths,
      // the server copies the picture itself. If it draws the pointer just then, compositors hear nothing of that.
      client.CreateWindow(this.#box, window, 0, 0, width, height, 0, 0, 0, 0, {});
      client.ReparentWindow(this.#box, shelf, 0, 0);
      client.CreateWindow(holder, this.#box, 0, 0, LARGEST, LARGEST, 0, 0, 0, 0, {
        eventMask: KEY_PRESS | KEY_RELEASE,
      });
      hold(window, holder);
      client.ConfigureWindow(window, { x: 0, y: 0, width, height });
      // Without a background of their own, nothing flashes when they are shown.
      for (const one of [window, holder, this.#box])
        client.ChangeWindowAttributes(one, { backgroundPixmap: 0 });
      client.ChangeWindowAttributes(this.#box, { eventMask: ENTER | LEAVE });
      for (const one of [holder, this.#box]) client.MapWindow(one);
      for (const button of BUTTONS)
        client.GrabButton(window, 0, BUTTON_PRESS, WAITS, GOES_ON, 0, 0, button, ANY_MODIFIER);
    });
    this.#keyboard = new PageKeyboard(around, { page: window, holder, box: this.#box }, hears.escaped);
    this.#stops = [
      x.onEvent((event) => this.#hear(event)),
      x.watchRequests(window, (request) => void this.#manage(request)),
      x.watchEnd(window, () => {
        this.release();
        hears.lost();
      }),
    ];
  }

  show(place: WindowPlace): void {
    const next = JSON.stringify(place);
    if (next === this.#shown) return;
    this.#shown = next;
    const { x, shape } = this.#around;
    const { window: parent, covers, isBehind, ...rect } = place;
    const isNew = parent !== this.#parent;
    if (isNew) this.#enter(parent);
    this.#fill(rect);
    this.#isBehind = isBehind;
    this.#takeMouse();
    x.send((client) => {
      shape.Rectangles(0, SEEN, this.#box, 0, 0, uncovered(rect, covers));
      if (!isNew) return;
      client.ChangeWindowAttributes(parent, { backgroundPixmap: 0 });
      client.ReparentWindow(this.#box, parent, rect.x, rect.y);
    });
    void this.#tellPlace();
    if (isNew) void this.#learnParentSize();
  }

  leave(parent: number): void {
    if (parent === this.#parent) this.hide();
  }

  hide(): void {
    if (!this.#parent) return;
    void this.setKeyboard(false);
    this.#enter(0);
    this.#shown = "";
    this.#around.x.send((client) => client.ReparentWindow(this.#box, this.#around.shelf, 0, 0));
  }

  setKeyboard(on: boolean): Promise<void> {
    return this.#keyboard.set(on);
  }

  async setResting(on: boolean): Promise<void> {
    await this.#setState(await this.#around.x.atom("_NET_WM_STATE_HIDDEN"), on);
  }

  setFullScreen(on: boolean): Promise<void> {
    this.#isFullScreen = on;
    this.#takeMouse();
    return this.#keyboard.setFullScreen(on);
  }

  release(): void {
    this.hide();
    for (const stop of this.#stops) stop();
    this.#around.x.send((client) => client.DestroyWindow(this.#box));
  }

  #hear(event: XEvent): void {
    const { x } = this.#around;
    const { wid, name } = event;
    this.#keyboard.hear(event);
    if (wid === this.#window && name === "ButtonPress") {
      this.#hears.pressed({ x: event.x, y: event.y });
      void this.setKeyboard(true);
      // Some window managers give the keyboard to the app's window at each press.
      this.#keyboard.focus();
      x.send((client) => client.AllowEvents(REPLAY_POINTER, event.time));
    } else if (wid === this.#box && name === "EnterNotify") {
      passOn(x, leaving(event), this.#parent);
    } else if (wid === this.#parent && name === "ConfigureNotify") {
      this.#followEdges(event);
      void this.#tellPlace();
    }
  }

  #enter(parent: number): void {
    this.#unfollowParent();
    this.#parent = parent;
    this.#keyboard.enter(parent);
    this.#parentSize = null;
    this.#unfollowParent = parent ? this.#around.x.watchEnd(parent, () => this.hide()) : () => {};
  }

  async #learnParentSize(): Promise<void> {
    const parent = this.#parent;
    const size = await this.#around.x.request<Size>((client, done) => client.GetGeometry(parent, done));
    if (parent === this.#parent) this.#parentSize ??= size;
  }

  #fill(rect: Rect): void {
    const { width, height } = rect;
    this.#rect = rect;
    this.#around.x.send((client) => {
      client.ConfigureWindow(this.#box, { ...rect });
      client.ConfigureWindow(this.#window, { x: 0, y: 0, width, height });
    });
  }

  /**
   * Called when the window around this one has another size. Its page will soon say where this one lies now.
   * Until then it stays at the right edge, as the column does, or fills the window as before.
   */
  #followEdges({ width, height }: Size): void {
    const before = this.#parentSize;
    this.#parentSize = { width, height };
    if (!before || (before.width === width && before.height === height)) return;
    const { x, y, width: wide, height: high } = this.#rect;
    // When the browser itself changes its window, as for full screen, its page knows the new size before the
    // server does. This one then lies at the new edges already.
    const distanceTo = (size: Size) => Math.hypot(x + wide - size.width, y + high - size.height);
    if (distanceTo({ width, height }) < distanceTo(before)) return;
    const wider = width - before.width;
    const across = x === 0 ? { x, width: wide + wider } : { x: x + wider, width: wide };
    const next = { ...across, y, height: high + height - before.height };
    if (next.width < 1 || next.height < 1) return;
    this.#shown = "";
    this.#fill(next);
    const { x: client, shape } = this.#around;
    client.send(() => shape.Rectangles(0, SEEN, this.#box, 0, 0, [[0, 0, next.width, next.height]]));
  }

  #takeMouse(): void {
    const { x, shape } = this.#around;
    const taken = this.#isBehind ? NOWHERE : this.#isFullScreen ? BELOW_EDGE : EVERYWHERE;
    x.send(() => shape.Rectangles(0, PRESSED, this.#box, 0, 0, [taken]));
  }

  /** Tells the browser where its window is on the screen, as it opens lists and tooltips there. */
  async #tellPlace(): Promise<void> {
    const { x } = this.#around;
    const window = this.#window;
    const at = await x.request<{ destX: number; destY: number }>((client, done) =>
      client.TranslateCoordinates(window, x.root, 0, 0, done),
    );
    if (!at) return;
    const { width, height } = this.#rect;
    const moved = {
      name: "ConfigureNotify",
      wid: window,
      wid1: window,
      x: at.destX,
      y: at.destY,
      width,
      height,
    };
    x.send((client) =>
      client.SendEvent(window, 0, STRUCTURE, {
        ...moved,
        aboveSibling: 0,
        borderWidth: 0,
        overrideRedirect: 0,
      }),
    );
  }

  /** Acts as the window manager of this window. A page in full screen waits for its answer. */
  async #manage({ message_type, data }: XEvent): Promise<void> {
    if (message_type !== (await this.#around.x.atom("_NET_WM_STATE"))) return;
    for (const state of data.slice(1, 3)) if (state) await this.#setState(state, STATE_CHANGES[data[0]!]);
  }

  /** Without `on`, the state is turned over. The browser writes its first states itself. */
  #setState(state: number, on?: boolean): Promise<void> {
    // Of two changes at once, the later would bring back what the earlier has taken away.
    this.#lastState = this.#lastState.then(() => this.#changeState(state, on));
    return this.#lastState;
  }

  async #changeState(state: number, on?: boolean): Promise<void> {
    const { x } = this.#around;
    const now = await x.readProperty(this.#window, "_NET_WM_STATE");
    const states = new Set(Array.from({ length: now.length / 4 }, (_, at) => now.readUInt32LE(at * 4)));
    states[(on ?? !states.has(state)) ? "add" : "delete"](state);
    const data = cardinals(...states);
    await x.writeProperty(this.#window, "_NET_WM_STATE", { type: "ATOM", format: 32, data });
  }
}

/**
 * To a browser, the pointer is still in its window when it has gone into another one that lies there. What it
 * was over would stay lit, with its tooltip. So the browser is told that the pointer has left for elsewhere.
 */
function leaving({ rawData }: XEvent): Pick<XEvent, "rawData"> {
  const event = Buffer.from(rawData);
  event[0] = LEAVE_NOTIFY;
  event[1] = TO_ELSEWHERE;
  return { rawData: event };
}

/** What is left of a rectangle, as [x, y, width, height] from its own corner. */
export function uncovered({ x, y, width, height }: Rect, covers: readonly Cover[]): number[][] {
  const strips = covers.flatMap((cover) => stripsOf({ ...cover, x: cover.x - x, y: cover.y - y }));
  return strips.reduce(
    (parts, strip) => parts.flatMap((part) => without(part, strip)),
    [[0, 0, width, height]],
  );
}

/** A box with round corners, as rectangles. */
function stripsOf({ x, y, width, height, radius }: Cover): number[][] {
  const round = Math.min(Math.round(radius), Math.floor(width / 2), Math.floor(height / 2));
  const rows = Array.from({ length: round }, (_, row) => {
    const inset = Math.round(round - Math.sqrt(round ** 2 - (round - row - 0.5) ** 2));
    return [
      [x + inset, y + row, width - 2 * inset, 1],
      [x + inset, y + height - 1 - row, width - 2 * inset, 1],
    ];
  });
  return [...rows.flat(), [x, y + round, width, height - 2 * round]];
}

function without(part: number[], hole: number[]): number[][] {
  const [x, y, width, height] = part as [number, number, number, number];
  const [left, top] = [Math.max(x, hole[0]!), Math.max(y, hole[1]!)];
  const [right, bottom] = [
    Math.min(x + width, hole[0]! + hole[2]!),
    Math.min(y + height, hole[1]! + hole[3]!),
  ];
  if (left >= right || top >= bottom) return [part];
  return [
    [x, y, width, top - y],
    [x, top, left - x, bottom - top],
    [right, top, x + width - right, bottom - top],
    [x, bottom, width, y + height - bottom],
  ].filter(([, , wide, high]) => wide! > 0 && high! > 0);
}
