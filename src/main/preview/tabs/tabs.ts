/** The pages of the preview's web and PDF tabs: made at a tab's first show, and kept until the tab closes. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { Answer } from "../../../common/contract/answers.ts";
import { zpPreviewWindow } from "../../../common/contract/preview-window.ts";
import type {
  AgentTabOwner,
  NativePageState,
  NativeTab,
  PageCommand,
} from "../../../common/contract/records/preview.ts";
import type { ViewInput, ViewKey } from "../../../common/contract/records/web-view.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import {
  canNavigateBrowser,
  normalizeBrowserAddress,
  popupTarget,
  popupWindowTitle,
  previewLoadTarget,
} from "../../../common/rules/preview/address.ts";
import {
  captureKey,
  isAddressKey,
  isCloseTabKey,
  isReloadKey,
  isReopenTabKey,
  zoomKey,
} from "../../../common/rules/preview/keys.ts";
import { loadFailure } from "../../../common/rules/preview/load-failures.ts";
import { screenPoint } from "../../../common/rules/preview/window-bounds.ts";
import {
  isPreviewPartition,
  LEGACY_PARTITION,
  type Place,
  partitionFor,
} from "../../../common/rules/projects/agent-place.ts";
import type { Page } from "../../../platform/desktop.ts";
import type { WebView, WebViewOwner, WebViews } from "../../../platform/web-view.ts";
import type { Host } from "../../base/host.ts";
import { refusalOf } from "../../base/page-registry.ts";
import { type AgentPage, createAgentTabs, takesOver } from "./agent-tabs.ts";
import { createCookieStores, storeOf } from "./cookie-stores.ts";
import { createCopyOnSelect } from "./copy-on-select.ts";
import { type AgentDriver, navigationState, type Tab, type TabWindow } from "./tab.ts";
import { createTabWindows } from "./tab-windows.ts";
import { checkAgentBrowserTarget, checkPdfTarget } from "./targets.ts";
import { createViewers, type Watched } from "./viewers.ts";

const { members: panel } = zpAgent;
/** On the mouse. The next one goes forward. */
const BACK_BUTTON = 3;
const DOWNLOAD_REFUSED =
  "Downloads are blocked in the preview. Open the page in your default browser to download this file.";
const OLD_PAGE = "This page has changed since. Reload it once you no longer need what you have filled in.";

/** Every operation cuts an id alike, or a long one could be shown and never closed. */
const tabId = (id: unknown) => textOf(id).slice(0, 2048);

export type Tabs = ReturnType<typeof createTabs>;

/** Another domain that does something in the pages of web tabs. */
export interface WebTabFollower {
  /** The tab may show another page. */
  changed(view: WebView): unknown;
  closed(view: WebView): void;
}

export interface TabsParts {
  themeArguments(): string[];
  followers: readonly WebTabFollower[];
}

export function createTabs(host: Host, views: WebViews, { themeArguments, followers }: TabsParts) {
  const { pages, desktop, mainWindow } = host;
  const tabs = new Map<string, Tab>();
  const stores = createCookieStores(join(host.dataDir, "agent-preview-partitions.json"), views);
  const viewers = createViewers(host, tabs);
  const windows = createTabWindows(host, themeArguments);
  const copyOnSelect = createCopyOnSelect(host);
  const followed = new WeakSet<Page>();
  /** The stores of projects that are being deleted. */
  const clearing = new Set<string>();
  const agentTabs = createAgentTabs(host, tabs, { load, destroy, report });

  const find = (id: unknown) => tabs.get(tabId(id));
  const inWindowOf = (page: Page) => [...tabs.values()].find((tab) => tab.window?.page === page);
  const followersOf = ({ kind, opener }: Tab) => (kind === "browser" && !opener ? followers : []);
  const popupsOf = (opener: Tab) => [...tabs.values()].filter((tab) => tab.opener === opener);

  // ------------------------------------------------------------------------------------------ a page's life

  function show(dashboard: Page, asked: NativeTab): Answer<{ inWindow?: true }> {
    const { kind } = asked;
    const id = tabId(asked.id);
    if (!id || (kind !== "browser" && kind !== "pdf")) return { ok: false, error: "Invalid preview tab." };
    if (!mainWindow.window()?.views().includes(dashboard))
      return { ok: false, error: "The dashboard is not open." };
    const checked =
      kind === "pdf"
        ? checkPdfTarget(textOf(asked.path))
        : asked.url
          ? checkAgentBrowserTarget(asked.url)
          : null;
    if (checked && !checked.ok) return checked;

    let tab = tabs.get(id);
    if (tab?.window) return { ok: true, inWindow: true };
    if (tab?.kind !== kind) {
      if (tab) destroy(tab);
      const partition =
        kind === "browser" && isPreviewPartition(asked.partition) ? asked.partition! : LEGACY_PARTITION;
      tab = add({ id, kind, partition, opener: null }, (owner) => views.open(storeOf(partition), owner));
      viewers.connect(tab);
    }
    followDashboard(dashboard);
    const url = previewLoadTarget({ ...asked, target: checked?.url ?? "", loaded: tab.target });
    if (url && asked.reload && url === tab.view.state().url) tab.view.reload();
    else if (url) void load(tab, url);
    return { ok: true };
  }

  function add(
    facts: Pick<Tab, "id" | "kind" | "partition" | "opener">,
    open: (owner: WebViewOwner) => WebView,
  ): Tab {
    const view = open(ownerOf(() => tab));
    const tab: Tab = { ...facts, target: "", error: "", window: null, agent: null, view };
    tabs.set(tab.id, tab);
    return tab;
  }

  function load(tab: Tab, url: string, begun?: () => void): Promise<string> {
    tab.target = url;
    return stores.ready(tab.partition).then(() => tab.view.load(url, begun));
  }

  function openForAgent(
    url: string,
    asked: { owner: AgentTabOwner; place: Place | null; driver: AgentDriver },
  ): AgentPage {
    const partition = asked.place?.partition ?? LEGACY_PARTITION;
    const tab = add({ id: agentTabs.newId(), kind: "browser", partition, opener: null }, (owner) =>
      views.open(storeOf(partition), owner),
    );
    tab.target = url;
    const dashboard = mainWindow.dashboard();
    if (dashboard) followDashboard(dashboard);
    return agentTabs.hold(tab, asked.owner, asked.place, asked.driver);
  }

  /** A sign-in window goes with its tab, so that none hands its result to a page that is gone. */
  function destroy(tab: Tab): void {
    tabs.delete(tab.id);
    for (const follower of followersOf(tab)) follower.closed(tab.view);
    for (const popup of popupsOf(tab)) destroy(popup);
    tab.view.close();
    tab.window?.window.destroy();
  }

  /** A dashboard that loads anew knows none of its tabs. One in a window of its own comes back as a new tab. */
  function followDashboard(dashboard: Page): void {
    if (followed.has(dashboard)) return;
    followed.add(dashboard);
    const lose = (isLost: (tab: Tab) => boolean) => () => {
      for (const tab of [...tabs.values()]) if (!(tab.opener ?? tab).agent && isLost(tab)) destroy(tab);
      agentTabs.lost(dashboard);
    };
    dashboard.onLoadStart(lose((tab) => !tab.window));
    dashboard.onDestroyed(lose(() => true));
  }

  function destroyAll(): void {
    for (const tab of [...tabs.values()]) destroy(tab);
  }

  function command(tab: Tab, asked: PageCommand): Answer {
    const { view } = tab;
    if (asked.action === "back" || asked.action === "forward") view.go(asked.action === "back" ? -1 : 1);
    else if (asked.action === "reload" || asked.action === "stop") view[asked.action]();
    else if (asked.action === "zoom") view.zoom(asked.step);
    else if (asked.action === "follow-files") void followFiles(tab);
    else if (asked.action === "navigate" && tab.kind === "browser") {
      const checked = checkAgentBrowserTarget(asked.url);
      if (!checked.ok) return checked;
      void load(tab, checked.url);
    } else return { ok: false, error: "Unknown preview action." };
    return { ok: true };
  }

  async function followFiles(tab: Tab): Promise<void> {
    if (await tab.view.followFiles()) notify(tab, OLD_PAGE);
  }

  function notify({ id, window }: Tab, text: string): void {
    if (window) pages.pushTo(window.page, zpPreviewWindow.members.onNotice, text);
    else pages.push(panel.onPreviewNotice, { id, text });
  }

  function report(tab: Tab, changes: Partial<NativePageState> = {}): void {
    if (tabs.get(tab.id) !== tab) return;
    const current = navigationState(tab);
    const state = { ...current, ...changes };
    if (!tab.opener) pages.push(panel.onPreviewNativeState, state);
    if (!tab.window) return;
    tab.window.window.setTitle(popupWindowTitle(current.url ?? "", current.title ?? ""));
    pages.pushTo(tab.window.page, zpPreviewWindow.members.onState, state);
  }

  function fail(tab: Tab, error: string): void {
    tab.error = error;
    report(tab, { loading: false });
  }

  // ------------------------------------------------------------------------------------- what a page may do

  function ownerOf(tab: () => Tab): WebViewOwner {
    return {
      mayNavigate: (url, currentUrl) =>
        tab().kind === "browser" ? canNavigateBrowser(url, currentUrl) : /^(?:file|about):/.test(url),
      windowRequested: (request, accept) => openWindow(tab(), request, accept),
      chooseFiles: (options) =>
        desktop.dialog.open(tab().window?.window ?? mainWindow.window(), {
          ...options,
          title: "Choose what to upload",
        }),
      loadStarted() {
        tab().error = "";
        // Until the new page is there, the view still has the old one's address.
        report(tab(), { url: "", loading: true });
      },
      changed() {
        report(tab());
        for (const follower of followersOf(tab())) follower.changed(tab().view);
      },
      loadFailed: (code) => fail(tab(), loadFailure(code, navigationState(tab()).url ?? "")),
      gone: (reason) => fail(tab(), `The preview process stopped (${reason}).`),
      closed() {
        const { id, opener, partition } = tab();
        destroy(tab());
        if (!opener) pages.push(panel.onPreviewCloseKey, { id, isCleared: clearing.has(partition) });
      },
      downloadRefused: () => notify(tab(), DOWNLOAD_REFUSED),
      copied: () => copyOnSelect.pageCopied(tab()),
    };
  }

  function openWindow(
    tab: Tab,
    ...[{ url, size }, accept]: Parameters<WebViewOwner["windowRequested"]>
  ): void {
    const popups = popupsOf(tab);
    const shown = tab.kind === "browser" && !tab.opener && [tab, ...popups].some(isInFront);
    const currentUrl = tab.view.state().url;
    const target = popupTarget({ url, currentUrl, sized: size !== null, shown, openPopups: popups.length });
    if (target === "window" && size && accept) {
      const popup = add(
        { id: `popup:${randomUUID()}`, kind: "browser", partition: tab.partition, opener: tab },
        accept,
      );
      popup.target = url;
      enterWindow(popup, windows.openForSignIn(size, tab.window));
      return;
    }
    const address = normalizeBrowserAddress(url);
    if (target !== "tab" || !address.ok) return;
    const opened = tab.opener ?? tab;
    if (opened.agent && !agentTabs.isInSight(opened)) {
      // There is no column for a second tab, and the agent has only this one.
      if (checkAgentBrowserTarget(address.url).ok) void load(opened, address.url);
    } else pages.push(panel.onPreviewOpenUrl, { url: address.url, opener: opened.id });
  }

  function isInFront(tab: Tab): boolean {
    if (tab.window) return tab.window.window.isFocused();
    return viewers.shows(mainWindow.dashboard(), tab) && mainWindow.window()?.isFocused() === true;
  }

  /** Returns whether the key was the app's. */
  function takeKey(tab: Tab, key: ViewKey): boolean {
    const { id, window } = tab;
    const capture = captureKey(key, host.os);
    const step = zoomKey(key);
    if (isCloseTabKey(key)) {
      if (window) window.window.close();
      else pages.push(panel.onPreviewCloseKey, { id });
    } else if (isReloadKey(key)) {
      if (!key.repeat) tab.view.reload();
    } else if (step) {
      tab.view.zoom(step);
    } else if (tab.opener) return false;
    else if (isReopenTabKey(key)) pages.push(panel.onPreviewReopenKey, { id });
    else if (capture) {
      if (window) mainWindow.window()?.focus();
      pages.push(panel.onPreviewCaptureKey, { key: capture });
    } else if (window && isAddressKey(key)) pages.pushTo(window.page, zpPreviewWindow.members.onFocusAddress);
    else return false;
    return true;
  }

  // --------------------------------------------------------------------------------- in a window of its own

  function enterWindow(tab: Tab, own: TabWindow): void {
    tab.window = own;
    viewers.connect(tab);
    report(tab);
    own.window.onClosed(() => {
      if (tabs.get(tab.id) !== tab || host.quit.isQuitting()) return;
      if (tab.opener) return destroy(tab);
      tab.window = null;
      viewers.connect(tab);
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

  function agentControl(tab: Tab | undefined, action: unknown): { ok: boolean; error?: string } {
    if (!tab?.agent) return { ok: false, error: "That tab is closed." };
    if (action !== "take-over" && action !== "hand-back") return { ok: false, error: "Unknown action." };
    return { ok: tab.agent.driver.control(action) };
  }

  async function openOutside(tab: Tab): Promise<Answer> {
    const { url = "" } = navigationState(tab);
    if (!/^(?:https?|file):/.test(url)) return { ok: false, error: "This page has no address to open." };
    try {
      await (url.startsWith("file:")
        ? desktop.shell.openPath(fileURLToPath(url))
        : desktop.shell.openExternal(url));
      return { ok: true };
    } catch (error) {
      return refusalOf(error);
    }
  }

  return {
    show,
    detach,
    destroyAll,
    openForAgent,
    /** The dashboard has loaded, and can show the tabs that agents have opened meanwhile. */
    showAgentTabs: agentTabs.join,
    agentControl: (id: unknown, action: unknown) => agentControl(find(id), action),
    async forgetStores(projectIds: string[]): Promise<void> {
      for (const id of projectIds) clearing.add(partitionFor(id));
      await stores.forget(projectIds);
      clearing.clear();
    },

    webTab(id: string): WebView | null {
      const tab = find(id);
      return tab?.kind === "browser" ? tab.view : null;
    },
    close(id: unknown): { ok: true } {
      const tab = find(id);
      if (tab) destroy(tab);
      return { ok: true };
    },
    command(asked: PageCommand & { id: string }): Answer {
      const tab = find(asked.id);
      return tab ? command(tab, asked) : { ok: false, error: "That preview is closed." };
    },
    watch: (page: Page, shown: Watched | null) =>
      viewers.watch(page, shown && { ...shown, id: tabId(shown.id) }),
    input(page: Page, id: unknown, input: ViewInput): void {
      const tab = find(id);
      if (!tab || !viewers.shows(page, tab) || (input.type === "keydown" && takeKey(tab, input))) return;
      if (takesOver(input)) tab.agent?.driver.touched();
      tab.view.input(input);
      if (input.type === "mouseup" && input.button > 2) tab.view.go(input.button === BACK_BUTTON ? -1 : 1);
      if (!tab.opener) copyOnSelect.follow(tab, input);
    },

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

    /** What the page of a window may ask, always about that window's own tab. */
    ofWindow(page: Page) {
      const tab = inWindowOf(page);
      return (
        tab && {
          hello: () =>
            ({
              ok: true,
              state: navigationState(tab),
              hasToolbar: !tab.opener,
              agent: tab.agent?.owner ?? null,
            }) as const,
          agentControl: (action: unknown) => agentControl(tab, action),
          command: (asked: PageCommand) => command(tab, asked),
          openOutside: () => openOutside(tab),
          dock: () => tab.window?.window.close(),
        }
      );
    },
  };
}
