/** A web tab: its page, or in place of that the dev servers, a failure, or the note that it is in its own window. */
import "./web.css";
import { isLocalServer, normalizeBrowserAddress } from "../../../../../common/rules/preview/address.ts";
import { iconElement } from "../../../../design/icons.ts";
import { takeKeptKeys } from "../../../../shared/typed-meanwhile.ts";
import { emptyState, textButton } from "../../model/preview/controls.ts";
import type { PreviewTab, TabKind, TabStatus, TabView } from "../../model/preview/tabs.ts";
import { activeTab } from "../tabs/places.ts";
import { putBack, reloadTab, sendTo, showWindow } from "../tabs/web-tabs.ts";
import { applyServerState, createServerList, loadServers } from "./server-list.ts";
import { createToolbar } from "./toolbar.ts";

export function createWebKind(): TabKind {
  const toolbar = createToolbar();
  const serverList = createServerList();
  const away = emptyState(
    iconElement("window", 28),
    "Open in its own window",
    "This page is in a separate window now. Close that window to put it back here.",
    textButton("Show window", () => showWindow(activeTab()!), "primary"),
    textButton("Put back here", () => putBack(activeTab()!)),
  );
  window.zpAgent.onPreviewServerState(applyServerState);
  // Nobody tells when a server ends that an agent has started. A page that fails to load is a sign of it.
  window.zpAgent.onPreviewNativeState(({ error }) => error && void loadServers());

  function bodyOf(tab: PreviewTab): TabView["body"] {
    if (!tab.url) return serverList.drawn();
    if (tab.detached) return away;
    if (!tab.error) return "page";
    const action = { label: "Reload", run: () => reloadTab(activeTab()!) };
    const failure: TabStatus = { kind: "error", title: "Page could not be loaded", text: tab.error, action };
    return isLocalServer(tab.url) ? serverList.drawn(failure) : failure;
  }

  return {
    open(tab) {
      const address = normalizeBrowserAddress(tab.path);
      if (address.ok) sendTo(tab, address.url);
      else Object.assign(tab, { type: "file" });
    },
    refresh(tab) {
      if (!tab.url) void loadServers();
    },
    view: (tab) => ({
      toolbar: toolbar.drawnFor(tab),
      body: bodyOf(tab),
      entered(byUser) {
        if (tab.url) return;
        void loadServers();
        if (byUser) toolbar.focusAddress(takeKeptKeys());
      },
    }),
  };
}
