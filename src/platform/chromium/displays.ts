import type { Display, Point } from "../desktop.ts";
import type { Session } from "./devtools.ts";

/**
 * The primary display comes first, wherever it stands. The browser itself is asked, so that the first window doesn't
 * have to wait for a page.
 */
export async function readDisplays(browser: Pick<Session, "send">): Promise<Display[]> {
  const { screenInfos } = await browser.send("Emulation.getScreenInfos");
  const rank = ({ isPrimary }: { isPrimary: boolean }) => (isPrimary ? 0 : 1);
  return screenInfos.sort((one: never, other: never) => rank(one) - rank(other)).map(displayOf);
}

/** How many pixels of the screen go to one point of a window. The user can change that at any time. */
export const densityOf = (displays: Display[]) => Math.max(...displays.map(({ scaleFactor }) => scaleFactor));

// biome-ignore lint/suspicious/noExplicitAny: the protocol's own record
function displayOf(info: any): Display {
  return {
    id: Number(info.id),
    bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
    workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    scaleFactor: info.devicePixelRatio,
  };
}

/** Trays differ in whether they count pixels or points. A place beyond every display can't be in points. */
export function trayPlace({ x, y }: Point, displays: readonly Display[]): Point {
  const { scaleFactor } = displays[0]!;
  const isInPoints = displays.some(
    ({ bounds }) => x < bounds.x + bounds.width && y < bounds.y + bounds.height,
  );
  return isInPoints ? { x, y } : { x: x / scaleFactor, y: y / scaleFactor };
}
