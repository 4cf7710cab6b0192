/** Joins a panel's tab and its X window: frames go one way, the pointer and the keys the other. */
import type { XEvent } from "x11";
import type { Rect } from "../../desktop.ts";
import type { XConnection } from "../../x11/connection.ts";
import { type Keyboard, MODIFIER_MASKS, readKeyboard } from "../../x11/keyboard.ts";
import { createPanelWindow } from "../../x11/panel-window.ts";
import { WINDOW_CLASS } from "../browser-process.ts";
import type { Parameters, Session } from "../devtools.ts";
import type { HostWindow, Placement } from "../windows.ts";
import { pictureOf } from "./png.ts";

export interface PanelPlacement extends Placement {
  destroy(): void;
}

interface PanelParts {
  x: XConnection;
  session: Session;
  window: Pick<HostWindow, "getBounds" | "focusChanged" | "isFocused" | "options">;
  isWayland: boolean;
  /** Pixels for each point. */
  scale(): number;
}

/** Reading a frame takes milliseconds of the main process, so an animation gets only so many. */
const FRAME_MS = 30;
/** The browser drops frames while this process is busy. The last may be among them, so one more is asked for after this calm. */
const CALM_MS = 150;

/** Resolves once the browser has a new picture of the page, some frames after the page has drawn it, or can't have one. */
const DRAWN = `new Promise((done) => {
  const next = (frames) => (frames ? requestAnimationFrame(() => next(frames - 1)) : done());
  next(4);
  setTimeout(done, 1000);
})`;

export async function placePanel({
  x,
  session,
  window,
  isWayland,
  scale,
}: PanelParts): Promise<PanelPlacement> {
  // The page may have closed or died meanwhile.
  const send = (method: string, parameters?: Parameters) => session.send(method, parameters).catch(() => {});
  let bounds = window.getBounds();
  let shift = 0;
  let state: "hidden" | "waiting for a frame" | "shown" = "hidden";
  let shows = 0;
  let keyboard: Keyboard | null = null;
  let nextFrame: Buffer | null = null;
  let paintedFrame: Buffer | null = null;
  let pause: NodeJS.Timeout | null = null;
  let calm: NodeJS.Timeout | undefined;

  const isManaged = isWayland && window.options.focusable !== false;
  const panel = await createPanelWindow(x, { name: WINDOW_CLASS, isManaged }, (event) => {
    if (event.name === "FocusOut") window.focusChanged(false);
    const pointer = pointerEvent(event, scale());
    if (pointer) void send("Input.dispatchMouseEvent", pointer);
    const key = keyboard && keyEvent(event, keyboard);
    if (key) void send("Input.dispatchKeyEvent", key);
  });

  const resizePage = ({ width, height }: Rect) =>
    send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 0, mobile: false });

  function placeWindow(): void {
    const pixels = (points: number) => Math.round(points * scale());
    const right = pixels(bounds.x + bounds.width);
    const left = Math.min(pixels(bounds.x + shift), right - 1);
    panel.place({ x: left, y: pixels(bounds.y), width: right - left, height: pixels(bounds.height) });
  }

  session.on("Page.screencastFrame", ({ data, sessionId }) => {
    void send("Page.screencastFrameAck", { sessionId });
    nextFrame = data;
    if (!pause) paint();
  });

  function paint(): void {
    const frame = nextFrame;
    nextFrame = pause = null;
    if (frame === null || paintedFrame?.equals(frame) || state === "hidden") return;
    paintedFrame = frame;
    clearTimeout(calm);
    calm = setTimeout(askForFrame, CALM_MS);
    pause = setTimeout(paint, FRAME_MS);
    panel.paint(pictureOf(frame));
    if (state === "shown") return;
    state = "shown";
    panel.show();
    if (window.isFocused()) void takeKeyboard();
  }

  /** Starts the screencast again, since it begins with the picture as it is. */
  function askForFrame(): void {
    if (state === "hidden") return;
    void send("Page.stopScreencast");
    void send("Page.startScreencast", { format: "png" });
  }

  async function takeKeyboard(): Promise<void> {
    keyboard = await readKeyboard(x);
    await panel.takeKeyboard();
  }

  async function show(): Promise<void> {
    if (state !== "hidden") return;
    state = "waiting for a frame";
    // A background tab paints only while it believes that it has the focus.
    void send("Emulation.setFocusEmulationEnabled", { enabled: true });
    const hadPicture = paintedFrame !== null;
    paintedFrame = null;
    // The browser still has the picture from before the panel was hidden, with words that nobody may want to
    // be seen. So this waits for a new one.
    const own = ++shows;
    if (hadPicture) await send("Runtime.evaluate", { expression: DRAWN, awaitPromise: true });
    if (own === shows) askForFrame();
  }

  function hide(): void {
    if (state === "hidden") return;
    state = "hidden";
    clearTimeout(calm);
    panel.hide();
    void send("Input.dispatchMouseEvent", POINTER_LEFT);
    void send("Page.stopScreencast");
    void send("Emulation.setFocusEmulationEnabled", { enabled: false });
  }

  await Promise.all([
    resizePage(bounds),
    send("Emulation.setDefaultBackgroundColorOverride", { color: { r: 0, g: 0, b: 0, a: 0 } }),
  ]);

  return {
    setBounds(next) {
      const { width, height } = bounds;
      bounds = { ...bounds, ...next };
      if (bounds.width !== width || bounds.height !== height) void resizePage(bounds);
      placeWindow();
    },
    setState: (wanted) => void (wanted === "minimized" ? hide() : show()),
    setMinimumSize() {},
    front: () => void (state === "shown" && takeKeyboard()),
    setTransition(step) {
      shift = step.shift;
      panel.setOpacity(step.opacity);
      placeWindow();
    },
    setIgnoreMouse: panel.setClickThrough,
    destroy() {
      state = "hidden";
      panel.destroy();
    },
  };
}

const POINTER_LEFT = { type: "mouseMoved", x: -1, y: -1 };
const BUTTONS: Record<number, string> = { 1: "left", 2: "middle", 3: "right" };
/** X tells of a turn of the wheel as a press of one of these buttons. */
const WHEEL: Record<number, number> = { 4: -60, 5: 60 };
const LEFT_HELD = 0x100;

function pointerEvent({ name, keycode, buttons, ...event }: XEvent, scale: number): Parameters | null {
  const at = { x: event.x / scale, y: event.y / scale };
  const button = BUTTONS[keycode];
  const deltaY = WHEEL[keycode];
  if (name === "LeaveNotify") return POINTER_LEFT;
  if (name === "MotionNotify")
    return { type: "mouseMoved", ...at, button: buttons & LEFT_HELD ? "left" : "none" };
  if (name === "ButtonPress" && deltaY) return { type: "mouseWheel", ...at, deltaX: 0, deltaY };
  if (name === "ButtonPress" && button) return { type: "mousePressed", ...at, button, clickCount: 1 };
  if (name === "ButtonRelease" && button) return { type: "mouseReleased", ...at, button, clickCount: 1 };
  return null;
}

/** The browser moves the focus and presses buttons by these numbers. */
const KEY_NUMBERS: Record<string, number> = { Tab: 9, Enter: 13, Escape: 27, Space: 32 };
const TYPED: Record<string, string> = { Enter: "\r", Space: " " };

/** Enough to work buttons and menu keys. No panel has a text field. */
function keyEvent({ name, keycode, buttons }: XEvent, keyboard: Keyboard): Parameters | null {
  if (name !== "KeyPress" && name !== "KeyRelease") return null;
  const key = keyboard.nameOf(keycode);
  if (!key) return null;
  const { alt, control, meta, shift } = MODIFIER_MASKS;
  return {
    type: name === "KeyPress" ? "keyDown" : "keyUp",
    key: key === "Space" ? " " : key,
    text: name === "KeyPress" ? TYPED[key] : undefined,
    windowsVirtualKeyCode: KEY_NUMBERS[key],
    modifiers: [alt, control, meta, shift].reduce(
      (sum, mask, bit) => (buttons & mask ? sum | (1 << bit) : sum),
      0,
    ),
  };
}
