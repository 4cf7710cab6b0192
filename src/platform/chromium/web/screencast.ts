/** Sends a page's picture to its viewer, never faster than the viewer draws it. */
import type { ViewFrame } from "../../../contract/records/web-view.ts";
import type { Session } from "../devtools.ts";

export interface Screencast {
  start(send: (frame: ViewFrame) => void): void;
  stop(): void;
  /** The viewer is ready for the next frame. */
  drawn(): void;
}

/** JPEG is quick, but smears coloured text. So a page is sent without loss unless it is in motion. */
const FORMATS = { still: { format: "png" }, moving: { format: "jpeg", quality: 88 } };
/** So many frames in a row, each within the pause of the one before, are motion. Typing is slower. */
const MOTION_FRAMES = 4;
const MOTION_PAUSE_MS = 70;
const REST_MS = 250;
const RETRY_MS = 30;

/** On a dense screen the smear is below what can be seen, and a picture without loss would make typing slow. */
export function createScreencast(session: Session, isDense: boolean): Screencast {
  let send: ((frame: ViewFrame) => void) | null = null;
  let format: keyof typeof FORMATS = "still";
  let newest: ViewFrame | null = null;
  let sent: ViewFrame | null = null;
  let isDrawing = false;
  let run = { frames: 0, lastAt: 0 };
  let timer: NodeJS.Timeout | undefined;

  session.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    // An answer that waits for the viewer makes the browser drop the last frame of a movement.
    session.send("Page.screencastFrameAck", { sessionId }).catch(() => {});
    if (!send || data === newest?.picture) return;
    newest = { picture: data, width: metadata.deviceWidth, height: metadata.deviceHeight };
    deliver();
    if (!isDense) followMotion();
  });

  function deliver(): void {
    if (!send || !newest || isDrawing || sent === newest) return;
    isDrawing = true;
    sent = newest;
    send(newest);
  }

  function followMotion(): void {
    const now = performance.now();
    run = { frames: now - run.lastAt < MOTION_PAUSE_MS ? run.frames + 1 : 1, lastAt: now };
    if (format === "still" && run.frames >= MOTION_FRAMES) cast("moving");
    if (format === "moving") after(REST_MS, () => cast("still"));
  }

  /** Starting anew brings one frame, even of a page that stands still. */
  function cast(next: typeof format): void {
    format = next;
    session.send("Page.stopScreencast").catch(() => {});
    session.send("Page.startScreencast", FORMATS[next]).catch((error) => {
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
      const wasRunning = send !== null;
      send = next;
      sent = null;
      isDrawing = false;
      deliver();
      if (!wasRunning) cast(isDense ? "moving" : "still");
    },
    stop() {
      if (send) session.send("Page.stopScreencast").catch(() => {});
      send = null;
      clearTimeout(timer);
    },
    drawn() {
      isDrawing = false;
      deliver();
    },
  };
}
