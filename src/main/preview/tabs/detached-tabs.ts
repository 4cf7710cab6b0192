/** Tabs that have left the panel for a window of their own, and come back when it closes. */
import { zpAgent } from "../../../common/contract/agents.ts";
import type { Answer } from "../../../common/contract/answers.ts";
import { screenPoint } from "../../../common/rules/preview/window-bounds.ts";
import type { Host } from "../../base/host.ts";
import { navigationState, type Tab, type TabWindow } from "./tab.ts";
import type { TabWindows } from "./tab-windows.ts";

const { members: panel } = zpAgent;

interface DetachedParts {
  tabs: ReadonlyMap<string, Tab>;
  find(id: unknown): Tab | undefined;
  windows: TabWindows;
  /** Sends the tab's picture to the page that shows the tab now. */
  connect(tab: Tab): void;
  report(tab: Tab): void;
  destroy(tab: Tab): void;
}

export function createDetachedTabs(host: Host, parts: DetachedParts) {
  const { tabs, find, windows, connect, report, destroy } = parts;
  const { pages } = host;

  function enterWindow(tab: Tab, own: TabWindow): void {
    tab.window = own;
    connect(tab);
    report(tab);
    own.window.onClosed(() => {
      if (tabs.get(tab.id) !== tab || host.quit.isQuitting()) return;
      if (tab.opener) return destroy(tab);
      tab.window = null;
      connect(tab);
      const { url = "", title = "" } = navigationState(tab);
      pages.push(panel.onPreviewWindow, { id: tab.id, open: false, url, title, partition: tab.partition });
    });
  }

  function detach(id: unknown, at: unknown): Answer {
    const tab = find(id);
    if (tab?.kind !== "browser") return { ok: false, error: "That tab is closed." };
    if (tab.window) windows.focus(tab.window);
    else {
      enterWindow(tab, windows.openForTab(screenPoint(at)));
      pages.push(panel.onPreviewWindow, { id: tab.id, open: true });
    }
    return { ok: true };
  }

  return {
    enterWindow,
    detach,
    drag(id: unknown, at: unknown, done: boolean): void {
      const [own, point] = [find(id)?.window, screenPoint(at)];
      if (own && done) windows.endDrag(own);
      else if (own && point) windows.moveDrag(own, point);
    },
    attach(id: unknown): Answer {
      const own = find(id)?.window;
      own?.window.close();
      return own ? { ok: true } : { ok: false, error: "That tab is not in a window of its own." };
    },
    focusWindow(id: unknown): { ok: boolean } {
      const own = find(id)?.window;
      if (own) windows.focus(own);
      return { ok: Boolean(own) };
    },
  };
}
