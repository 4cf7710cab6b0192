/** Which of the app's pages shows which tab. A tab's picture goes only to the page that holds it now. */

import { zpWebView } from "../../../common/contract/preview-window.ts";
import type { Rect } from "../../../common/contract/records/geometry.ts";
import type { ViewPlace } from "../../../common/contract/records/web-view.ts";
import type { Page } from "../../../platform/desktop.ts";
import type { Host } from "../../base/host.ts";
import { PictureLine } from "./picture-line.ts";
import type { Tab } from "./tab.ts";

export type Watched = { id: string } & ViewPlace;

const LONGEST_SIDE = 8192;

export function createViewers(host: Host, tabs: ReadonlyMap<string, Tab>, seen: (tab: Tab) => void) {
  const watches = new WeakMap<Page, Watched | null>();
  const lines = new Map<number, PictureLine>();
  const address = host.desktop.files.provideBytes(
    "web-view",
    async (asked) => lines.get(Number(asked.get("page")))?.next(Number(asked.get("after"))) ?? null,
  );

  function lineTo(page: Page): PictureLine {
    const line = lines.get(page.id) ?? new PictureLine();
    if (!lines.has(page.id)) page.onDestroyed(() => lines.delete(page.id));
    lines.set(page.id, line);
    return line;
  }

  const holderOf = (tab: Tab) => tab.window?.page ?? host.mainWindow.dashboard();

  /**
   * Sends a tab's picture to the page that shows it. Called when a tab is new, has moved, or is watched in
   * another way.
   */
  function connect(tab: Tab): void {
    const page = holderOf(tab);
    const watched = page && watches.get(page);
    if (!page || watched?.id !== tab.id) {
      tab.view.watch(null);
      return;
    }
    tab.view.watch({
      size: { width: watched.width, height: watched.height },
      place: { ...watched, page: page.id },
      draw: (frame) => lineTo(page).put(frame),
      receive: (output) => host.pages.pushTo(page, zpWebView.members.onOutput, { id: tab.id, output }),
    });
    seen(tab);
  }

  /** A web page keeps its own size whatever the app's zoom, so it is laid out in the window's pixels. */
  function watch(page: Page, shown: Watched | null): { zoom: number; pictures: string } {
    if (!watches.has(page)) {
      page.onLoadStart(() => watch(page, null));
      // The wheel zooms only the web page, and Ctrl+0 is the app's own key. It resets the zoom of both.
      page.onZoomChange((level) => level === 0 && tabs.get(watches.get(page)?.id ?? "")?.view.zoom("reset"));
    }
    const zoom = 1.2 ** page.zoomLevel();
    const side = (length: number) => Math.min(LONGEST_SIDE, Math.max(1, Math.round(length * zoom) || 1));
    const inWindow = <Box extends Rect>(box: Box): Box => ({
      ...box,
      x: box.x * zoom,
      y: box.y * zoom,
      width: side(box.width),
      height: side(box.height),
    });
    if (watches.get(page)?.id !== shown?.id) lineTo(page).clear();
    const ids = new Set([watches.get(page)?.id, shown?.id]);
    watches.set(page, shown && { ...inWindow(shown), covers: shown.covers.map(inWindow) });
    for (const tab of tabs.values()) if (ids.has(tab.id) && holderOf(tab) === page) connect(tab);
    return { zoom, pictures: `${address}page=${page.id}` };
  }

  /** Whether this page shows the tab now, and so may send it input. */
  function shows(page: Page | null, tab: Tab): boolean {
    return page !== null && page === holderOf(tab) && watches.get(page)?.id === tab.id;
  }

  return { connect, watch, shows, isSeen: (tab: Tab) => shows(holderOf(tab), tab) };
}
