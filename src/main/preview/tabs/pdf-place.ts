/** The browser's PDF viewer begins at the place that an address names. So a file is loaded again where it is read. */
import type { WebView, WebViewDevTools } from "../../../platform/web-view.ts";
import { type Clock, within } from "../../base/clock.ts";

/** Meanwhile the file is shown as it was. On a busy computer the viewer needs some seconds. */
const ANSWER_LIMIT_MS = 10_000;
/** Runs in the viewer. How far a page is scrolled counts in its own pixels. A page that has gone is the last one. */
const PLACE = `(({ viewport, loadState_ }) => {
  if (loadState_ !== "success") return "";
  const page = viewport.getMostVisiblePage();
  const [zoom, { x, y }, { x: left, y: top }] = [viewport.getZoom(), viewport.position, viewport.pageDimensions_[page]];
  return "&page=" + (page + 1) + "&zoom=" + [zoom * 100, x / zoom - left, y / zoom - top];
})(document.querySelector("pdf-viewer"))`;

export async function loadPdfAgain(view: WebView, url: string, clock: Clock): Promise<void> {
  const place = await placeIn(view, clock).catch(() => "");
  const last = view.state().url;
  const isSameFile = withoutPlace(last) === withoutPlace(url);
  // A file that is still being drawn will be where its address says.
  if (place || !isSameFile) await view.load(url + (place || (/&page=.*/.exec(last)?.[0] ?? "")));
  // Another place in the same file is only gone to.
  if (isSameFile) view.reload();
}

const withoutPlace = (url: string) => url.split("#")[0];

async function placeIn(view: WebView, clock: Clock): Promise<string> {
  const tools = await view.openDevTools();
  const place = await within(clock, ANSWER_LIMIT_MS, ask(tools), "");
  tools.close();
  return place;
}

async function ask(tools: WebViewDevTools): Promise<string> {
  const viewer = new Promise<string>((found) => {
    tools.on("Target.attachedToTarget", (frame) => found((frame as { sessionId: string }).sessionId));
  });
  const frames = {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: "iframe" }],
  };
  await tools.send("Target.setAutoAttach", frames);
  const asked = { expression: PLACE, returnByValue: true };
  const answer = await tools.send("Runtime.evaluate", asked, await viewer);
  return (answer as { result: { value?: string } }).result.value ?? "";
}
