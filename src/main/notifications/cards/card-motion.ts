/** Where notice cards stand, and how one gets there. */

import { SMALL_WINDOWS } from "../../../common/contract/small-windows.ts";
import type { Display, Os, PanelTransition, Rect } from "../../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";

const { width: NOTICE_WIDTH, height: NOTICE_HEIGHT } = SMALL_WINDOWS["agent-notice"];
const NOTICE_GAP = 4;
const NOTICE_MARGIN_RIGHT = 4;
const NOTICE_MARGIN_TOP = 2;
const NOTICE_MARGIN_BOTTOM = 8;
const FRAME_MS = 16;
/** The height of the bars at the top of the app's window, with the window manager's title bar. */
const WINDOW_BARS = 124;
/** The width of the tools at a chat's right edge. */
const CHAT_TOOLS = 52;

/** A card slides behind its own window's right edge, because another display may begin there. */
export const OUT_OF_SIGHT = NOTICE_WIDTH - 1;

/**
 * Slot 0 is the newest card's. On Windows the top right corner holds every window's close button. On Linux the cards
 * make room there too, for the app's own window: its buttons, the bell, the tabs and the tools of the chat.
 */
export function slotBounds(os: Os, display: Display, index: number, appWindow?: Rect): Rect {
  const workArea = os === "linux" && appWindow ? besideBars(display.workArea, appWindow) : display.workArea;
  const step = index * (NOTICE_HEIGHT + NOTICE_GAP);
  const y =
    os === "win32"
      ? workArea.y + workArea.height - NOTICE_MARGIN_BOTTOM - NOTICE_HEIGHT - step
      : workArea.y + NOTICE_MARGIN_TOP + step;
  const x = workArea.x + workArea.width - NOTICE_WIDTH - NOTICE_MARGIN_RIGHT;
  return { x: Math.round(x), y: Math.round(y), width: NOTICE_WIDTH, height: NOTICE_HEIGHT };
}

function besideBars(workArea: Rect, { x, y, width }: Rect): Rect {
  const right = workArea.x + workArea.width;
  const isUnderCards =
    x < right &&
    x + width > right - NOTICE_WIDTH - NOTICE_MARGIN_RIGHT &&
    y < workArea.y + NOTICE_MARGIN_TOP + NOTICE_HEIGHT &&
    y + WINDOW_BARS > workArea.y;
  if (!isUnderCards) return workArea;
  const taken = y + WINDOW_BARS - workArea.y;
  return {
    x: workArea.x,
    y: workArea.y + taken,
    width: Math.min(workArea.width, x + width - CHAT_TOOLS - workArea.x),
    height: workArea.height - taken,
  };
}

interface Pose extends PanelTransition {
  y: number;
}

export interface Motion {
  /** Begins a move. It also reaches the goal of an unfinished one, and does what was to follow that. */
  glide(to: Partial<Pose>, ms: number, done?: () => void): void;
  jump(to: Partial<Pose>): void;
  stop(): void;
}

export function createMotion(clock: Clock, first: Pose, draw: (pose: Pose) => void): Motion {
  let pose = first;
  let from = first;
  let target = first;
  let owed: (() => void) | undefined;
  let cancelStep: CancelTimer | undefined;

  function step(startedAt: number, ms: number): void {
    const passed = Math.min(1, (clock.now() - startedAt) / ms);
    const eased = 1 - (1 - passed) ** 3;
    const between = (key: keyof Pose) => from[key] + (target[key] - from[key]) * eased;
    pose = { y: Math.round(between("y")), shift: Math.round(between("shift")), opacity: between("opacity") };
    draw(pose);
    if (passed < 1) {
      cancelStep = clock.after(FRAME_MS, () => step(startedAt, ms));
      return;
    }
    const done = owed;
    owed = undefined;
    done?.();
  }

  return {
    glide(to, ms, done) {
      cancelStep?.();
      from = pose;
      target = { ...target, ...to };
      owed = done ?? owed;
      step(clock.now(), ms);
    },
    jump(to) {
      pose = { ...pose, ...to };
      from = { ...from, ...to };
      target = { ...target, ...to };
      draw(pose);
    },
    stop: () => cancelStep?.(),
  };
}
