/** The two ways in which a page comes before the user's eyes: see `web-view.ts` beside this folder's parent. */
import type { Viewer } from "../../web-view.ts";
import { createScreencast } from "./screencast.ts";
import type { StoreBrowser, Target } from "./store-browser.ts";

export interface Showing {
  /** Shows the page, or goes on at another place or size. Resolves once what was there before may go. */
  show(viewer: Viewer): Promise<void>;
  hide(): void;
  /** The page is laid out anew. */
  resized(): void;
  /** The user turns the wheel. */
  scrolled(): void;
  /** The viewer has the newest picture on the screen. */
  drawn(): void;
  /** A page that nobody sees or uses rests: its animations stop and its timers slow down. */
  setDrawing(on: boolean): void;
  setKeyboard(on: boolean): void;
  close(): void;
}

/** Shows a page as pictures, for a browser without a display. Until it is painted, there are none. */
export function showPictures(
  { tools, density }: StoreBrowser,
  { id, session }: Target,
  isPainted: () => Promise<unknown>,
): Showing {
  const control = tools.browser;
  const screencast = createScreencast(session, density);
  let viewer: Viewer | null = null;
  return {
    async show(next) {
      const former = viewer;
      viewer = next;
      if (!former) {
        await isPainted();
        if (viewer) screencast.start((frame) => viewer?.draw(frame));
        return;
      }
      const { width, height } = former.size;
      if (next.size.width !== width || next.size.height !== height) screencast.resized();
    },
    hide() {
      viewer = null;
      screencast.stop();
    },
    resized: screencast.resized,
    scrolled: screencast.scrolled,
    drawn() {},
    setDrawing(on) {
      const bounds = { windowState: on ? "normal" : "minimized" };
      control
        .send("Browser.getWindowForTarget", { targetId: id })
        .then(({ windowId }) => control.send("Browser.setWindowBounds", { windowId, bounds }))
        .catch(() => {});
    },
    setKeyboard() {},
    close: screencast.stop,
  };
}
