/** Follows a page's picture. */
import type { ViewFrame } from "../../web-view.ts";
import type { Session } from "../devtools.ts";

export interface Screencast {
  start(send: (frame: ViewFrame) => void): void;
  stop(): void;
  /** The page has another size. The browser may drop the only frame that shows it, so it is asked again. */
  resized(): void;
  /** The user turns the wheel. */
  scrolled(): void;
}

/**
 * JPEG smears coloured text, so it is only for heavy pictures in motion. On a dense screen the smear is finer than can be
 * seen, and a picture without loss would make typing slow.
 */
const formatsFor = (density: number) => ({
  still: density >= 2 ? { format: "jpeg", quality: 95 } : { format: "png" },
  moving: { format: "jpeg", quality: 80 },
  scrolling: { format: "jpeg", quality: 80 },
});
/** This many frames without a rest between them are motion. A caret blinks more slowly. */
const MOTION_FRAMES = 3;
/**
 * Pictures of text and plain colours stay under this size. Without loss they are then smaller, and quicker to
 * make, than as JPEG.
 */
const HEAVY_BYTES = 225_000;
const REST_MS = 350;
/**
 * While the wheel turns for longer than this, a picture has half as many pixels each way. Every step that
 * handles it costs by the pixel, and passing text can still be read. A single notch is over sooner, and stays
 * sharp.
 */
const SCROLL_MS = 300;
const RETRY_MS = 30;

export function createScreencast(session: Session, density: number): Screencast {
  const formats = formatsFor(density);
  let send: ((frame: ViewFrame) => void) | null = null;
  let format: keyof typeof formats = "still";
  let newest: { picture: Buffer; width: number } | null = null;
  let run = { frames: 0, lastAt: 0 };
  let wheel = { since: 0, lastAt: Number.NEGATIVE_INFINITY };
  let timer: NodeJS.Timeout | undefined;

  session.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    // Acknowledged at once. If this waited for the viewer, the browser would drop the last frame of a
    // movement.
    session.send("Page.screencastFrameAck", { sessionId }).catch(() => {});
    if (!send || newest?.picture.equals(data)) return;
    newest = { picture: data, width: metadata.deviceWidth };
    send(newest);
    followMotion(data);
  });

  function followMotion(picture: Buffer): void {
    const now = performance.now();
    run = { frames: now - run.lastAt < REST_MS ? run.frames + 1 : 1, lastAt: now };
    if (format === "scrolling") return;
    if (format === "still" && run.frames >= MOTION_FRAMES && picture.length > HEAVY_BYTES) cast("moving");
    if (format === "moving") after(REST_MS, () => cast("still"));
  }

  /** Starting anew brings one frame, even of a page that stands still. */
  function cast(next: typeof format): void {
    format = next;
    run.frames = 0;
    session.send("Page.stopScreencast").catch(() => {});
    const size = next === "scrolling" && newest && { maxWidth: Math.ceil((newest.width * density) / 2) };
    session.send("Page.startScreencast", { ...formats[next], ...size }).catch((error) => {
      // The browser refuses this while the page changes from one document to the next.
      if (!send || !/Not attached/.test(error.message)) return;
      format = "still";
      after(RETRY_MS, () => cast("still"));
    });
  }

  function after(ms: number, run: () => void): void {
    clearTimeout(timer);
    timer = setTimeout(run, ms);
  }

  return {
    start(next) {
      send = next;
      if (newest) send(newest);
      cast("still");
    },
    stop() {
      if (send) session.send("Page.stopScreencast").catch(() => {});
      send = null;
      clearTimeout(timer);
    },
    resized() {
      if (send) after(REST_MS, () => cast("still"));
    },
    scrolled() {
      const now = performance.now();
      wheel = { since: now - wheel.lastAt < REST_MS ? wheel.since : now, lastAt: now };
      const hasMoved = run.lastAt > wheel.since;
      if (!send || !hasMoved || now - wheel.since < SCROLL_MS) return;
      if (format !== "scrolling") cast("scrolling");
      after(REST_MS, () => cast("still"));
    },
  };
}
