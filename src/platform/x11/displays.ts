import type { Rect } from "../desktop.ts";
import type { XDisplay } from "./connection.ts";

/** The bounds of the display under the pointer, in pixels. Undefined where no X server tells them. */
export async function displayAtPointer(display: XDisplay): Promise<Rect | undefined> {
  const x = await display.connect();
  const xinerama = await x?.extension("xinerama");
  if (!x || !xinerama) return undefined;
  const [displays, pointer] = await Promise.all([
    x.request<Rect[]>((_, done) => xinerama.QueryScreens(done)),
    x.request<{ rootX: number; rootY: number }>((client, done) => client.QueryPointer(x.root, done)),
  ]);
  return displays?.find(
    ({ x: left, y: top, width, height }) =>
      pointer &&
      pointer.rootX >= left &&
      pointer.rootX < left + width &&
      pointer.rootY >= top &&
      pointer.rootY < top + height,
  );
}
