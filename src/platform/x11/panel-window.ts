/**
 * A window without a frame or a place in the taskbar, which lies above all others on every desktop, and gets the keyboard
 * only by asking. It shows the pictures that it is given. All sizes are pixels.
 */
import type { XEvent } from "x11";
import type { Rect, Size } from "../desktop.ts";
import { cardinals, type XConnection } from "./connection.ts";
import { activateWindow, hasKeyboard, setWindowClass } from "./window-hints.ts";

export interface PanelOptions {
  /** The app's name. */
  name: string;
  /**
   * Most panels are none of the window manager's business. But under Wayland only the manager can give a window the
   * keyboard, and tells it when the user has gone on in a program that is on no X server.
   */
  isManaged: boolean;
}

/** Four bytes for each pixel: blue, green and red, each multiplied by the alpha that follows. */
export interface Picture extends Size {
  pixels: Buffer;
}

export interface PanelWindow {
  place(bounds: Rect): void;
  paint(picture: Picture): void;
  show(): void;
  /** A window that still has the keyboard gives it back to the one that it took it from. */
  hide(): void;
  /** Has an effect only under a compositor. */
  setOpacity(opacity: number): void;
  setClickThrough(on: boolean): void;
  takeKeyboard(): Promise<void>;
  destroy(): void;
}

const DEPTH = 32;
const INPUT_OUTPUT = 1;
const Z_PIXMAP = 2;
const ABOVE = 0;
const REVERT_TO_POINTER_ROOT = 1;
/** Stands in the place of the window that has the keyboard: it is at whatever lies under the pointer. */
const POINTER_ROOT = 1;
/** Keys, buttons, the pointer's moves and its leaving, and the focus. */
const EVENTS = 0x1 | 0x2 | 0x4 | 0x8 | 0x20 | 0x40 | 0x200000;
const SHAPE = { set: 0, outline: 0, input: 2 } as const;
/** A request may be 256 kB long. */
const STRIP_BYTES = 200_000;
/** Some window managers ignore an empty list of rectangles. */
const NOWHERE = [[0, 0, 1, 1]];
/** Grabs of a key or a button move the focus for a moment, and say so by these modes. */
const GRAB_MODES = [1, 2];
const STATES = ["ABOVE", "STICKY", "SKIP_TASKBAR", "SKIP_PAGER"].map((state) => `_NET_WM_STATE_${state}`);
/** Says that the second number is what the window's frame shall have. */
const FRAMELESS = cardinals(2, 0, 0, 0, 0);
/** Numbers that every X server gives to these names. */
const [ATOM, WM_NORMAL_HINTS, WM_SIZE_HINTS] = [4, 40, 41];
/** The window stays where it is put, and no other size will do. */
const FIXED = 1 | (1 << 4) | (1 << 5);

export async function canMakePanels(x: XConnection): Promise<boolean> {
  return x.alphaVisual !== null && (await x.extension("shape")) !== null;
}

export async function createPanelWindow(
  x: XConnection,
  { name, isManaged }: PanelOptions,
  onEvent: (event: XEvent) => void,
): Promise<PanelWindow> {
  const [shape, windowType, state, states] = await Promise.all([
    x.extension("shape"),
    x.atom("_NET_WM_WINDOW_TYPE_NOTIFICATION"),
    x.atom("_NET_WM_STATE"),
    Promise.all(STATES.map(x.atom)),
  ]);
  const [window, colormap, context, pixmap] = [x.newId(), x.newId(), x.newId(), x.newId()];
  let size: Size | null = null;
  let solid: number[][] = NOWHERE;
  let isComposited = false;
  let isClickThrough = false;
  let isShown = false;
  let formerFocus: number | null = null;
  let unfollowFormer = () => {};
  let stopRaising = () => {};
  let appliedShape = "";

  x.send((client) => {
    client.CreateColormap(colormap, x.root, x.alphaVisual!, 0);
    const attributes = {
      overrideRedirect: isManaged ? 0 : 1,
      colormap,
      borderPixel: 0,
      backgroundPixel: 0,
      eventMask: EVENTS,
    };
    client.CreateWindow(window, x.root, 0, 0, 1, 1, 0, DEPTH, INPUT_OUTPUT, x.alphaVisual!, attributes);
    client.CreateGC(context, window, {});
  });
  const setNumber = (property: string, type: string, value: number) =>
    x.writeProperty(window, property, { type, format: 32, data: cardinals(value) });
  await Promise.all([
    setWindowClass(x, window, name),
    setNumber("_NET_WM_WINDOW_TYPE", "ATOM", windowType),
    // The picture has its own shadow.
    setNumber("_COMPTON_SHADOW", "CARDINAL", 0),
    x.writeProperty(window, "_MOTIF_WM_HINTS", { type: "_MOTIF_WM_HINTS", format: 32, data: FRAMELESS }),
    askForCompositor(),
  ]);

  const stopListening = x.onEvent((event) => {
    if (event.wid !== window) return;
    if (event.name === "FocusOut") {
      if (GRAB_MODES.includes(event.mode) || (formerFocus === null && !isManaged)) return;
      forgetFormerFocus();
    }
    onEvent(event);
  });

  async function askForCompositor(): Promise<void> {
    const selection = await x.atom("_NET_WM_CM_S0");
    isComposited = Boolean(
      await x.request<number>((client, done) => client.GetSelectionOwner(selection, done)),
    );
    applyShape();
  }

  /** Clicks on the margins go through. Without a compositor the margins would be black, so they are cut. */
  function applyShape(): void {
    if (!size) return;
    const outline = isComposited ? [[0, 0, size.width, size.height]] : solid;
    const input = isClickThrough ? NOWHERE : solid;
    const wanted = `${outline}/${input}`;
    if (wanted === appliedShape) return;
    appliedShape = wanted;
    x.send(() => {
      shape?.Rectangles(SHAPE.set, SHAPE.outline, window, 0, 0, outline);
      shape?.Rectangles(SHAPE.set, SHAPE.input, window, 0, 0, input);
    });
  }

  function forgetFormerFocus(): void {
    unfollowFormer();
    formerFocus = null;
  }

  function hide(): void {
    // If the keyboard was with a program that is on no X server, no window here had it. The window manager
    // then gives it back.
    if (formerFocus) void giveKeyboardBack(formerFocus);
    forgetFormerFocus();
    isShown = false;
    stopRaising();
    stopRaising = () => {};
    x.send((client) => client.UnmapWindow(window));
  }

  const raise = () => x.send((client) => client.ConfigureWindow(window, { stackMode: ABOVE }));

  async function giveKeyboardBack(former: number): Promise<void> {
    if (await hasKeyboard(x, window))
      x.send((client) => client.SetInputFocus(former, REVERT_TO_POINTER_ROOT));
  }

  return {
    place(bounds) {
      const { width, height } = bounds;
      // A window manager that arranges windows side by side leaves out those of a fixed size.
      const hints = cardinals(FIXED, 0, 0, 0, 0, width, height, width, height, ...Array(9).fill(0));
      x.send((client) => {
        client.ChangeProperty(0, window, WM_NORMAL_HINTS, WM_SIZE_HINTS, 32, hints);
        client.ConfigureWindow(window, { ...bounds });
      });
      // Cinnamon and GNOME cut a shape to the size that the window has when they hear of it. So they hear of it
      // again.
      appliedShape = "";
      applyShape();
    },

    paint(picture) {
      const { width, height } = picture;
      const pixels = isComposited ? picture.pixels : unblended(picture.pixels);
      x.send((client) => {
        if (size?.width !== width || size.height !== height) {
          if (size) client.FreePixmap(pixmap);
          client.CreatePixmap(pixmap, window, DEPTH, width, height);
        }
        const rowBytes = width * 4;
        const stripRows = Math.floor(STRIP_BYTES / rowBytes);
        for (let top = 0; top < height; top += stripRows) {
          const strip = pixels.subarray(top * rowBytes, (top + stripRows) * rowBytes);
          client.PutImage(Z_PIXMAP, pixmap, context, width, strip.length / rowBytes, 0, top, 0, DEPTH, strip);
        }
        // As the window's background, the picture is drawn again by the server whenever a part of it is uncovered.
        client.ChangeWindowAttributes(window, { backgroundPixmap: pixmap });
        client.ClearArea(window, 0, 0, 0, 0, 0);
      });
      size = { width, height };
      solid = solidRectangles(picture);
      applyShape();
    },

    show() {
      isShown = true;
      // A window manager takes these away each time that the window is hidden.
      x.send((client) => client.ChangeProperty(0, window, state, ATOM, 32, cardinals(...states)));
      raise();
      x.send((client) => client.MapWindow(window));
      stopRaising();
      // Sway puts the window that it gives the keyboard to above all others of the X server. On the screen that
      // changes nothing, but that window would get the clicks on this one.
      if (!isManaged) stopRaising = x.watchStacking(raise);
      void askForCompositor();
    },
    hide,
    setOpacity: (opacity) =>
      void setNumber("_NET_WM_WINDOW_OPACITY", "CARDINAL", Math.round(opacity * 0xffffffff)),

    setClickThrough(on) {
      isClickThrough = on;
      applyShape();
    },

    async takeKeyboard() {
      if (isManaged) return activateWindow(x, window);
      const before = await x.request<{ focus: number }>((client, done) => client.GetInputFocus(done));
      if (!before || !isShown || before.focus === window) return;
      formerFocus = before.focus;
      if (formerFocus > POINTER_ROOT) unfollowFormer = x.watchEnd(formerFocus, forgetFormerFocus);
      x.send((client) => client.SetInputFocus(window, REVERT_TO_POINTER_ROOT));
    },

    destroy() {
      hide();
      stopListening();
      x.send((client) => {
        if (size) client.FreePixmap(pixmap);
        client.FreeGC(context);
        client.DestroyWindow(window);
        client.FreeColormap(colormap);
      });
    },
  };
}

/** Pixels for a display without a compositor, where the half-clear ones would be nearly black. */
export function unblended(pixels: Buffer): Buffer {
  const full = Buffer.from(pixels);
  for (let at = 0; at < full.length; at += 4) {
    const alpha = full[at + 3]!;
    if (alpha === 0 || alpha === 255) continue;
    for (let colour = at; colour < at + 3; colour++)
      full[colour] = Math.min((full[colour]! * 255) / alpha, 255);
  }
  return full;
}

/**
 * The parts of a picture that are at least half opaque, as [x, y, width, height]. Rows that are alike share
 * their rectangles.
 */
export function solidRectangles({ width, height, pixels }: Picture): number[][] {
  const all: number[][] = [];
  let above: number[][] = [];
  for (let y = 0; y < height; y++) {
    const runs: number[][] = [];
    for (let x = 0, start = -1; x <= width; x++) {
      const isSolid = x < width && pixels[(y * width + x) * 4 + 3]! >= 128;
      if (isSolid && start < 0) start = x;
      else if (!isSolid && start >= 0) {
        runs.push([start, y, x - start, 1]);
        start = -1;
      }
    }
    const isAlike = (run: number[], at: number) => run[0] === above[at]![0] && run[2] === above[at]![2];
    if (runs.length === above.length && runs.every(isAlike)) for (const run of above) run[3]!++;
    else {
      all.push(...runs);
      above = runs;
    }
  }
  return all.length > 0 ? all : NOWHERE;
}
