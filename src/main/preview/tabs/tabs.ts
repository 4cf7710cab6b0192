/** The pages of the preview's web and PDF tabs: made at a tab's first show, and kept until the tab closes. */
import { join } from "node:path";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { Answer } from "../../../common/contract/answers.ts";
import type { AgentTabOwner, NativeTab, PageCommand } from "../../../common/contract/records/preview.ts";
import type { ViewInput } from "../../../common/contract/records/web-view.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import { previewLoadTarget } from "../../../common/rules/preview/address.ts";
import { KEYS_OF_APP } from "../../../common/rules/preview/keys.ts";
import {
  isPreviewPartition,
  LEGACY_PARTITION,
  type Place,
} from "../../../common/rules/projects/agent-place.ts";
import type { Page } from "../../../platform/desktop.ts";
import type { WebView, WebViewOwner, WebViews } from "../../../platform/web-view.ts";
import type { Host } from "../../base/host.ts";
import { rewriteRootPath } from "../../projects/index.ts";
import { type AgentPage, createAgentTabs, takesOver } from "./agent-tabs.ts";
import { createCookieStores, storeOf } from "./cookie-stores.ts";
import { createCopyOnSelect } from "./copy-on-select.ts";
import { createDetachedTabs } from "./detached-tabs.ts";
import { createLocalPages } from "./local-pages.ts";
import { createPageOwners, type TabFacts } from "./page-owner.ts";
import { type AgentDriver, navigationState, type Tab } from "./tab.ts";
import { createTabCommands } from "./tab-commands.ts";
import { createTabNews } from "./tab-news.ts";
import { createTabWindows } from "./tab-windows.ts";
import { checkTabTarget } from "./targets.ts";
import { createViewers, type Watched } from "./viewers.ts";

const OLD_PAGE = "This page has changed since. Reload it once you no longer need what you have filled in.";
/** The mouse's button for going back. The one with the next number goes forward. */
const BACK_BUTTON = 3;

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
  isAnswering(chatId: string): boolean;
  placeOf(folder: string): Place | null;
  /** The folder whose dev server has the page; empty when no server of the app's has it. */
  serverFolderOf(url: string): string;
  followers: readonly WebTabFollower[];
}

export function createTabs(
  host: Host,
  views: WebViews,
  { themeArguments, isAnswering, placeOf, serverFolderOf, followers }: TabsParts,
) {
  const { mainWindow } = host;
  const tabs = new Map<string, Tab>();
  views.setKeysOfApp(KEYS_OF_APP);
  const stores = createCookieStores(join(host.dataDir, "agent-preview-partitions.json"), views);
  const viewers = createViewers(host, tabs, (tab) => localPages.free(tab));
  const windows = createTabWindows(host, themeArguments);
  const copyOnSelect = createCopyOnSelect(host);
  const news = createTabNews(host, tabs, serverFolderOf);
  const { report } = news;
  const agentTabs = createAgentTabs(host, tabs, { load, destroy, report });
  const commands = createTabCommands(host, { load, report });
  const localPages = createLocalPages(host, {
    isSeen: viewers.isSeen,
    isInUse: ({ agent }) => agent !== null && isAnswering(agent.owner.chat),
    isOld(tab) {
      report(tab, { isOld: true });
      if (tab.window) news.notify(tab, OLD_PAGE);
    },
  });

  const find = (id: unknown) => tabs.get(tabId(id));
  const inWindowOf = (page: Page) => [...tabs.values()].find((tab) => tab.window?.page === page);
  const followersOf = ({ kind, opener }: Tab) => (kind === "browser" && !opener ? followers : []);
  const popupsOf = (opener: Tab) => [...tabs.values()].filter((tab) => tab.opener === opener);

  const { followDashboard, takeKept } = createDashboardWatch(tabs, { destroy, lost: agentTabs.lost });
  const { connect } = viewers;
  const { enterWindow, ...detached } = createDetachedTabs(host, {
    tabs,
    find,
    windows,
    connect,
    report,
    destroy,
  });
  const ownerOf = createPageOwners(host, {
    news,
    windows,
    add,
    load,
    destroy,
    enterWindow,
    popupsOf,
    isShown: (tab) => viewers.shows(mainWindow.dashboard(), tab),
    isInSight: agentTabs.isInSight,
    losesCookies: ({ partition }) => stores.isClearing(partition),
    loadFailed: localPages.failed,
    changed(tab) {
      if (tab.kind === "browser" && !tab.opener) localPages.changed(tab);
      for (const follower of followersOf(tab)) follower.changed(tab.view);
    },
    copied: copyOnSelect.pageCopied,
    used: noteInput,
  });

  function noteInput(tab: Tab, input: ViewInput): void {
    if (takesOver(input)) tab.agent?.driver.touched();
    if (!tab.opener) copyOnSelect.follow(tab, input);
  }

  function expectPage(partition = LEGACY_PARTITION): void {
    if (isPreviewPartition(partition) && !stores.isClearing(partition)) views.prepare(storeOf(partition));
  }

  function show(dashboard: Page, asked: NativeTab): Answer<{ inWindow?: true }> {
    const { kind } = asked;
    const id = tabId(asked.id);
    if (!id || (kind !== "browser" && kind !== "pdf")) return { ok: false, error: "Invalid preview tab." };
    if (!mainWindow.window()?.views().includes(dashboard))
      return { ok: false, error: "The dashboard is not open." };
    const checked = checkTabTarget(asked);
    if (checked && !checked.ok) return checked;

    let tab = tabs.get(id);
    if (tab?.window) return { ok: true, inWindow: true };
    if (tab?.kind !== kind) {
      if (tab) destroy(tab);
      const partition =
        kind === "browser" && isPreviewPartition(asked.partition) ? asked.partition! : LEGACY_PARTITION;
      const folder = kind === "browser" ? textOf(asked.folder) : "";
      tab = add({ id, kind, partition, folder, opener: null, writtenBy: "" }, (owner) =>
        views.open(storeOf(partition), owner),
      );
      viewers.connect(tab);
    }
    followDashboard(dashboard);
    const url = previewLoadTarget({ ...asked, target: checked?.url ?? "", loaded: tab.target });
    if (url && kind === "pdf" && tab.target) void commands.reload(Object.assign(tab, { target: url }));
    else if (url && asked.reload && url === tab.view.state().url) void commands.reload(tab);
    else if (url) void load(tab, url);
    return { ok: true };
  }

  function add(facts: TabFacts, open: (owner: WebViewOwner) => WebView): Tab {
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
    asked: { owner: AgentTabOwner; folder: string; place: Place | null; driver: AgentDriver },
  ): AgentPage {
    const { folder } = asked;
    const partition = asked.place?.partition ?? LEGACY_PARTITION;
    const tab = add(
      { id: agentTabs.newId(), kind: "browser", partition, folder, opener: null, writtenBy: "" },
      (owner) => views.open(storeOf(partition), owner),
    );
    tab.target = url;
    const dashboard = mainWindow.dashboard();
    if (dashboard) followDashboard(dashboard);
    return agentTabs.hold(tab, asked.owner, asked.place, asked.driver);
  }

  /** A sign-in window goes with its tab, so that none hands its result to a page that is gone. */
  function destroy(tab: Tab): void {
    tabs.delete(tab.id);
    localPages.forget(tab);
    for (const follower of followersOf(tab)) follower.closed(tab.view);
    for (const popup of popupsOf(tab)) destroy(popup);
    tab.view.close();
    tab.window?.window.destroy();
  }

  function destroyAll(): void {
    for (const tab of [...tabs.values()]) destroy(tab);
  }

  return {
    expectPage,
    show,
    ...detached,
    destroyAll,
    openForAgent,
    /** Called when the dashboard has loaded, and can show the tabs that agents have opened by then. */
    showAgentTabs: agentTabs.join,
    /** Gives the dashboard the tabs that were kept when the one before it crashed or was closed. */
    giveBackTabs(): void {
      const dashboard = mainWindow.dashboard();
      for (const tab of takeKept()) {
        if (dashboard) followDashboard(dashboard);
        const { url = "", title = "" } = navigationState(tab);
        const { id, partition, folder } = tab;
        const place = placeOf(folder)?.key ?? "";
        host.pages.push(zpAgent.members.onPreviewWindow, { id, open: false, url, title, partition, place });
        if (tab.error) report(tab);
      }
    },
    agentControl: (id: unknown, action: unknown) => commands.agentControl(find(id), action),
    forgetStores: stores.forget,
    /** Called when a chat's agent rests. Its tabs may now be brought up to date. */
    chatRests(chatId: string): void {
      for (const tab of tabs.values()) if (tab.agent?.owner.chat === chatId) localPages.free(tab);
    },
    folderMoved(from: string, to: string): void {
      for (const tab of tabs.values()) {
        tab.folder = rewriteRootPath(tab.folder, from, to);
        localPages.changed(tab);
      }
    },

    webTab(id: string): WebView | null {
      const tab = find(id);
      return tab?.kind === "browser" ? tab.view : null;
    },
    /** The tabs in which the user has filled something in. What an agent has filled in doesn't count. */
    async filledIn(ids: string[]): Promise<string[]> {
      const hasEdits = await Promise.all(
        ids.map((id) => {
          const tab = find(id);
          return tab && !tab.agent && tab.view.hasEdits();
        }),
      );
      return ids.filter((_, at) => hasEdits[at]);
    },
    close(id: unknown): { ok: true } {
      const tab = find(id);
      if (tab) destroy(tab);
      return { ok: true };
    },
    command(asked: PageCommand & { id: string }): Answer {
      const tab = find(asked.id);
      return tab ? commands.command(tab, asked) : { ok: false, error: "That preview is closed." };
    },
    watch: (page: Page, shown: Watched | null) =>
      viewers.watch(page, shown && { ...shown, id: tabId(shown.id) }),
    input(page: Page, id: unknown, input: ViewInput): void {
      const tab = find(id);
      if (!tab || !viewers.shows(page, tab) || (input.type === "keydown" && commands.takeKey(tab, input)))
        return;
      noteInput(tab, input);
      tab.view.input(input);
      if (input.type === "mouseup" && input.button > 2) tab.view.go(input.button === BACK_BUTTON ? -1 : 1);
    },

    /** What the page of a window may ask, always about that window's own tab. */
    ofWindow(page: Page) {
      const tab = inWindowOf(page);
      return tab && commands.ofWindow(tab);
    },
  };
}

/**
 * Decides which tabs outlive the dashboard, since one that loads again knows none of them. A tab in a window
 * of its own stays there, and comes back as a new tab. After a crash the next dashboard gets all web tabs as
 * new ones, and after the main window was closed those in which somebody has filled something in.
 */
function createDashboardWatch(
  tabs: ReadonlyMap<string, Tab>,
  { destroy, lost }: { destroy(tab: Tab): void; lost(dashboard: Page): void },
) {
  const followed = new WeakSet<Page>();
  const kept = new Set<Tab>();

  function followDashboard(dashboard: Page): void {
    if (followed.has(dashboard)) return;
    followed.add(dashboard);
    const lose = (isLost: (tab: Tab) => boolean) => () => {
      for (const tab of [...tabs.values()])
        if (!(tab.opener ?? tab).agent && !kept.has(tab) && isLost(tab)) destroy(tab);
      lost(dashboard);
    };
    const webTabs = () =>
      [...tabs.values()].filter(
        (tab) => tab.kind === "browser" && !tab.opener && !tab.agent && !kept.has(tab),
      );
    dashboard.onGone(() => {
      for (const tab of webTabs()) kept.add(tab);
    });
    dashboard.onLoadStart(lose((tab) => !tab.window));
    dashboard.onDestroyed(() => {
      for (const tab of webTabs()) void keepFilledIn(tab);
      lose(() => true)();
    });
  }

  /**
   * Keeps a tab in which something is filled in. It is kept before its page has answered, because the next
   * dashboard may come before that.
   */
  async function keepFilledIn(tab: Tab): Promise<void> {
    kept.add(tab);
    if (!tab.window) tab.view.watch(null);
    if (!(await tab.view.hasEdits()) && kept.delete(tab) && tabs.get(tab.id) === tab) destroy(tab);
  }

  return {
    followDashboard,
    takeKept(): Tab[] {
      const left = [...kept].filter((tab) => tabs.get(tab.id) === tab && !tab.window);
      kept.clear();
      return left;
    },
  };
}
