/** What the app's pages are told of a tab: the one that shows it, and the column that has it. */
import { zpAgent } from "../../../common/contract/agents.ts";
import { zpPreviewWindow } from "../../../common/contract/preview-window.ts";
import type { NativePageState } from "../../../common/contract/records/preview.ts";
import { popupWindowTitle } from "../../../common/rules/preview/address.ts";
import type { Host } from "../../base/host.ts";
import { navigationState, type Tab } from "./tab.ts";

const { members: panel } = zpAgent;

export type TabNews = ReturnType<typeof createTabNews>;

export function createTabNews(
  { pages }: Host,
  tabs: ReadonlyMap<string, Tab>,
  serverFolderOf: (url: string) => string,
) {
  function report(tab: Tab, changes: Partial<NativePageState> = {}): void {
    if (tabs.get(tab.id) !== tab) return;
    const current = navigationState(tab);
    const state = { ...current, serverFolder: serverFolderOf(current.url ?? ""), ...changes };
    if (!tab.opener) pages.push(panel.onPreviewNativeState, state);
    if (!tab.window) return;
    tab.window.window.setTitle(popupWindowTitle(current.url ?? "", current.title ?? ""));
    pages.pushTo(tab.window.page, zpPreviewWindow.members.onState, state);
  }

  return {
    report,
    fail(tab: Tab, error: string): void {
      tab.error = error;
      report(tab, { loading: false });
    },
    notify({ id, window }: Tab, text: string): void {
      if (window) pages.pushTo(window.page, zpPreviewWindow.members.onNotice, text);
      else pages.push(panel.onPreviewNotice, { id, text });
    },
  };
}
