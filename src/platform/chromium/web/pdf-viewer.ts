/**
 * The browser's own viewer of PDFs: a frame in the page, with one more in it that draws the file. They tell nothing by
 * themselves, so they are asked.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Session } from "../devtools.ts";
import { runScript } from "../own-page.ts";
import { TWO_FRAMES } from "./navigation.ts";

/** The sessions of a page's inner frames, the outer one first. */
type Frames = () => Session[];

/** On a busy computer the viewer needs many seconds. */
const LIMIT_MS = 30_000;
const LOOK_MS = 20;

/** Whether the viewer has loaded. Every frame begins blank, and another browser may have another viewer. */
const HAS_LOADED = `location.protocol !== "about:" && document.readyState === "complete" &&
  document.querySelector("pdf-viewer")?.loadState_ !== "loading"`;
/** The place at which a file is read. How far its page is scrolled is counted in the page's own pixels. */
const PLACE = `(({ viewport }) => {
  const page = viewport.getMostVisiblePage();
  const [zoom, { x, y }, { x: left, y: top }] = [viewport.getZoom(), viewport.position, viewport.pageDimensions_[page]];
  return [zoom, page, x / zoom - left, y / zoom - top];
})(document.querySelector("pdf-viewer"))`;
/**
 * Goes to a place in the file, or to the last page if that one no longer exists. The frame that draws the
 * file has heard of it once it answers anything, so the script asks it for the selected text.
 */
const goTo = (place: unknown) => `(({ viewport, pluginController_ }, [zoom, ...place]) => {
  viewport.setZoom(zoom);
  viewport.goToPageAndXy(...place);
  return pluginController_.getSelectedText();
})(document.querySelector("pdf-viewer"), ${JSON.stringify(place)})`;

/** Resolves once a page's viewer has drawn its file at the place where that of another page is read. */
export async function followReader(frames: Frames, former: Frames): Promise<void> {
  let isLate = false;
  const late = sleep(LIMIT_MS, undefined, { ref: false }).then(() => {
    isLate = true;
  });
  const ask = async (frame: Session | undefined, script: string) =>
    frame && runScript(frame, script).catch(() => undefined);
  const follow = async () => {
    while (!isLate && !(await ask(frames()[0], HAS_LOADED))) await sleep(LOOK_MS);
    const place = await ask(former()[0], PLACE);
    if (place) await ask(frames()[0], goTo(place));
    await ask(frames()[1], TWO_FRAMES);
  };
  await Promise.race([late, follow()]);
}
