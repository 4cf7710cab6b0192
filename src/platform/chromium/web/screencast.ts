/** Follows a page's picture. */
import type { ViewFrame } from "../../web-view.ts";
import type { Session } from "../devtools.ts";

export interface Screencast {
  start(send: (frame: ViewFrame) => void): void;
  stop(): void;
  /** The page has another size. The browser may drop the one frame in which it shows, so it is asked for once more. */
  resized(): void;
}

/**
 * JPEG smears coloured text, so it is only for heavy pictures in motion. On a dense screen the smear is finer than can be
 * seen, and a picture without loss would make typing slow.
 */
const formatsFor = (isDense: boolean) => ({
  still: isDense ? { format: "jpeg", quality: 95 } : { format: "png" },
  moving: { format: "jpeg", quality: 80 },
});
/** So many frames without a rest between them are motion. A caret blinks more slowly. */
const MOTION_FRAMES = 3;
/** A page of text and plain colours stays under this, and is then smaller and quicker without loss than as JPEG. */
const HEAVY_BYTES = 225_000;
const REST_MS = 350;
const RETRY_MS = 30;

export function createScreencast(session: Session, isDense: boolean): Screencast {
  const formats = formatsFor(isDense);
  let send: ((frame: ViewFrame) => void) | null = null;
  let format: keyof typeof formats = "still";
  let newest: { picture: Buffer; width: number } | null = null;
  let run = { frames: 0, lastAt: 0 };
  let timer: NodeJS.Timeout | undefined;

  session.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    // An answer that waits for the viewer makes the browser drop the last frame of a movement.
    session.send("Page.screencastFrameAck", { sessionId }).catch(() => {});
    if (!send || newest?.picture.equals(data)) return;
    newest = { picture: data, width: metadata.deviceWidth };
    send(newest);
    followMotion(data);
  });

  function followMotion(picture: Buffer): void {
    const now = performance.now();
    run = { frames: now - run.lastAt < REST_MS ? run.frames + 1 : 1, lastAt: now };
    if (format === "still" && run.frames >= MOTION_FRAMES && picture.length > HEAVY_BYTES) cast("moving");
    if (format === "moving") after(REST_MS, () => cast("still"));
  }

  /** Starting anew brings one frame, even of a page that stands still. */
  function cast(next: typeof format): void {
    format = next;
    run.frames = 0;
    session.send("Page.stopScreencast").catch(() => {});
    session.send("Page.startScreencast", formats[next]).catch((error) => {
      // The browser refuses this while the page changes from one document to the next.
      if (send && /Not attached/.test(error.message)) after(RETRY_MS, () => cast(next));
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
  };
}
