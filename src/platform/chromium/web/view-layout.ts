/** How large a page is laid out: to fill its view, zoomed by the user, or at a size that a tool has asked for. */
import type { Size } from "../../../common/contract/records/geometry.ts";
import type { Display, Look } from "../../desktop.ts";
import type { PageLayout, ViewFrame } from "../../web-view.ts";
import { densityOf } from "../displays.ts";
import type { Target } from "./store-browser.ts";

export class ViewLayout {
  readonly #target: Target;
  readonly #host: { displays(): Display[]; look(): Look };
  #size: Size;
  #zoom = 1;
  /** The page is seen in its own window, and has its size from that. */
  #isInWindow: boolean;
  /** Pixels for each point when the page's browser started. It goes on drawing with these. */
  readonly #density: number;
  /** By how much the desktop has grown since then. */
  #growth = 1;
  /** The layout that a tool has asked for, in the place of the view's own size. */
  #asked: PageLayout | null = null;

  constructor(target: Target, host: { displays(): Display[]; look(): Look }, size: Size, density: number) {
    this.#target = target;
    this.#host = host;
    this.#size = size;
    this.#density = density;
    this.#isInWindow = target.window !== null;
  }

  /** Whether the page is seen in its own window, or as pictures, which have the size of its view. */
  setInWindow(on: boolean): void {
    const growth = on ? densityOf(this.#host.displays()) / this.#density : 1;
    if (on === this.#isInWindow && growth === this.#growth) return;
    this.#isInWindow = on;
    this.#growth = growth;
    this.apply().catch(() => {});
  }

  /** A new viewer may come with another look. */
  fill(size: Size, { isNew }: { isNew: boolean }): void {
    const { width, height } = this.#size;
    this.#size = size;
    if (isNew || size.width !== width || size.height !== height) this.apply().catch(() => {});
  }

  /** Returns whether the zoom has changed. */
  zoom(zoom: number): boolean {
    if (zoom === this.#zoom) return false;
    this.#zoom = zoom;
    this.apply().catch(() => {});
    return true;
  }

  async ask(layout: PageLayout | null): Promise<void> {
    this.#asked = layout;
    await this.apply();
  }

  /** Rounded down, or the page's far edge could end up outside the view. */
  scale(): number {
    if (!this.#asked) return this.#zoom;
    const { width, height } = this.#size;
    const share = Math.min(1, width / this.#asked.width, height / this.#asked.height);
    return Math.floor(share * 1000) / 1000;
  }

  apply(): Promise<unknown> {
    const { session } = this.#target;
    const { width: screenWidth, height: screenHeight } = this.#host.displays()[0]!.bounds;
    const size = this.#isInWindow ? {} : { ...this.#size, screenWidth, screenHeight };
    const metrics = { width: 0, height: 0, ...size, deviceScaleFactor: 0, mobile: false };
    const features = [{ name: "prefers-color-scheme", value: this.#host.look().tone }];
    const asked = this.#asked ?? this.#zoomed();
    const layout = asked && {
      ...asked,
      deviceScaleFactor: 0,
      scale: this.scale() * this.#growth,
      // The picture keeps the size of the view.
      dontSetVisibleSize: true,
    };
    return Promise.all([
      session.send("Emulation.setDeviceMetricsOverride", metrics),
      layout && session.send("Emulation.setDeviceMetricsOverride", layout),
      session.send("Emulation.setEmulatedMedia", { features }),
    ]);
  }

  /** A picture for a tool, as JPEG in base 64. If another session took it, this layout would be undone. */
  async capture(): Promise<string> {
    const { session } = this.#target;
    const picture = { format: "jpeg", quality: 70 };
    if (!this.#asked) return (await session.send("Page.captureScreenshot", picture)).data.toString("base64");
    // A part of the page is drawn at its full size, however much the view shrinks it.
    const { cssVisualViewport: seen } = await session.send("Page.getLayoutMetrics");
    const { pageX: x, pageY: y, clientWidth: width, clientHeight: height } = seen;
    const clip = { x, y, width, height, scale: this.#asked.width / width };
    return (await session.send("Page.captureScreenshot", { ...picture, clip })).data.toString("base64");
  }

  /** What the view shows, to stand in the page's place. */
  async photograph(): Promise<ViewFrame> {
    const { data } = await this.#target.session.send("Page.captureScreenshot", { format: "png" });
    return { picture: data, width: this.#size.width, isAwaited: true };
  }

  #zoomed(): PageLayout | null {
    const [width, height] = [this.#size.width, this.#size.height].map((side) => Math.ceil(side / this.#zoom));
    return this.#zoom === 1 && this.#growth === 1 ? null : { width: width!, height: height!, mobile: false };
  }
}
