/** A visitor in front of a web page in the preview, whether in the column or in a window of its own. */
import type { Point } from "../../src/common/contract/records/geometry.ts";
import type { OpenApp } from "../app.ts";
import { until } from "../until.ts";
import { type Visitor, visit } from "./visitor.ts";

const PICTURE = ".web-view__picture";

/** A new tab, with the caret in its address field. */
export async function openTab(visitor: Visitor): Promise<void> {
  await visitor.use("#agentCrumbBrowser");
  await visitor.sees("#agentPreviewAddress:focus");
}

export function webPageOf(visitor: Visitor) {
  const picture = `document.querySelector("${PICTURE}:not([hidden])")`;
  const inWindow = async ({ x, y }: Point): Promise<Point> => {
    const corner = (await visitor.page.run(`${picture}.getBoundingClientRect().toJSON()`)) as Point;
    return { x: corner.x + x, y: corner.y + y };
  };
  const colour = () =>
    visitor.page.run(`{
      const context = new OffscreenCanvas(1, 1).getContext("2d");
      const canvas = ${picture};
      if (canvas.checkVisibility()) context.drawImage(canvas, 20 - canvas.width, 20 - canvas.height);
      [...context.getImageData(0, 0, 1, 1).data].slice(0, 3).map((part) => Math.round(part / 255)).join("")
    }`);

  return {
    inWindow,
    /** Waits until the page's lower right corner has this colour: "100" is red, "010" green. */
    shows: (wanted: string) =>
      until(async () => (await colour()) === wanted, `a page in the colour ${wanted}`),
    /** A page ignores the mouse for a moment after it has loaded, and tells the pointer's shape from then on. */
    async click(at: Point, options?: Parameters<Visitor["click"]>[1]) {
      const surface = `document.querySelector(".web-view__surface")`;
      await visitor.page.run(`${surface}.style.cursor = ""`);
      await until(async () => {
        await visitor.move({ x: 0, y: 0 });
        await visitor.move(await inWindow(at));
        return visitor.page.run(`${surface}.style.cursor`);
      }, "the page to take the mouse");
      await visitor.click(await inWindow(at), options);
    },
  };
}

/** The newest window of a tab or of a sign-in. */
export async function visitPreviewWindow({ app }: OpenApp): Promise<Visitor> {
  const newest = () => app.host.pages.all().findLast(({ kind }) => kind === "preview-window");
  return visit(await until(() => (newest()?.isLoading() ? undefined : newest()), "a preview window"));
}
