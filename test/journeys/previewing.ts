/**
 * A visitor in front of a web page in the preview, whether in the column or in a window of its own. On a display the page
 * is the browser's own window, which only real keys and a real mouse reach.
 */
import type { Point, Rect } from "../../src/common/contract/records/geometry.ts";
import type { OpenApp } from "../app.ts";
import type { OwnDisplay } from "../own-display.ts";
import type { Hands } from "../person.ts";
import { until } from "../until.ts";
import { type Visitor, visit } from "./visitor.ts";

const PICTURE = ".web-view__picture";
const SURFACE = ".web-view__surface";

/** Opens a new tab, with the caret in its address field. */
export async function openTab(visitor: Visitor): Promise<void> {
  await visitor.use("#agentCrumbBrowser");
  await visitor.sees("#agentPreviewAddress:focus");
}

export function webPageOf(visitor: Visitor, display?: OwnDisplay) {
  const run = (script: string) => visitor.page.run(script);
  const hands: Hands = display ? display.handsOn(visitor.page) : visitor;
  const boxOf = async (selector: string) =>
    (await run(`document.querySelector("${selector}").getBoundingClientRect().toJSON()`)) as Rect;

  const inWindow = async ({ x, y }: Point): Promise<Point> => {
    const corner = await boxOf(SURFACE);
    return { x: corner.x + x, y: corner.y + y };
  };
  const inPicture = () =>
    run(`{
      const context = new OffscreenCanvas(1, 1).getContext("2d");
      const canvas = document.querySelector("${PICTURE}:not([hidden])");
      if (canvas.checkVisibility()) context.drawImage(canvas, 20 - canvas.width, 20 - canvas.height);
      [...context.getImageData(0, 0, 1, 1).data].slice(0, 3)
    }`) as Promise<number[]>;
  const onDisplay = async () => {
    const { x, y, width, height } = await boxOf(SURFACE);
    return display!.colourAt(visitor.page, { x: x + width - 20, y: y + height - 20 });
  };
  const colour = async () =>
    (await (display ? onDisplay() : inPicture())).map((part) => Math.round(part / 255)).join("");

  return {
    hands,
    inWindow,
    /**
     * Waits until the page's lower right corner has this colour: "100" is red, "010" green. Returns all
     * colours that were seen there on the way.
     */
    async shows(wanted: string): Promise<string[]> {
      const seen = new Set<string>();
      await until(async () => seen.add(await colour()).has(wanted), `a page in the colour ${wanted}`);
      return [...seen];
    },
    async click(at: Point, options?: Parameters<Hands["click"]>[1]) {
      if (!display) await takesMouse(await inWindow(at));
      await hands.click(await inWindow(at), options);
    },
  };

  /**
   * For a moment after it has loaded, a page ignores the mouse. Once it takes the mouse, it tells the
   * pointer's shape.
   */
  async function takesMouse(at: Point): Promise<void> {
    const surface = `document.querySelector("${SURFACE}")`;
    await run(`${surface}.style.cursor = ""`);
    await until(async () => {
      await hands.move({ x: 0, y: 0 });
      await hands.move(at);
      return run(`${surface}.style.cursor`);
    }, "the page to take the mouse");
  }
}

/** The newest window of a tab or of a sign-in. */
export async function visitPreviewWindow({ app }: OpenApp): Promise<Visitor> {
  const newest = () => app.host.pages.all().findLast(({ kind }) => kind === "preview-window");
  return visit(await until(() => (newest()?.isLoading() ? undefined : newest()), "a preview window"));
}
