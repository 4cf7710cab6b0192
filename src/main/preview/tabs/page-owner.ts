/** What a tab's page may do: where it goes, which of its windows open, and what the user is told of it. */
import { randomUUID } from "node:crypto";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { ViewInput } from "../../../common/contract/records/web-view.ts";
import {
  canNavigateBrowser,
  normalizeBrowserAddress,
  popupTarget,
} from "../../../common/rules/preview/address.ts";
import { loadFailure } from "../../../common/rules/preview/load-failures.ts";
import { programLink } from "../../../common/rules/preview/program-links.ts";
import type { WebView, WebViewOwner } from "../../../platform/web-view.ts";
import type { Host } from "../../base/host.ts";
import { messageOf } from "../../base/page-registry.ts";
import { navigationState, type Tab, type TabWindow } from "./tab.ts";
import type { TabNews } from "./tab-news.ts";
import type { TabWindows } from "./tab-windows.ts";
import { checkAgentBrowserTarget } from "./targets.ts";

const { members: panel } = zpAgent;
const DOWNLOAD_REFUSED =
  "Downloads are blocked in the preview. Open the page in your default browser to download this file.";

const IN_BROWSER = "Open the page in your default browser to do this there.";
const FORM_REFUSED = `This form opens its answer in a new tab, which the preview can't do. Nothing was sent. ${IN_BROWSER}`;
const BLANK_REFUSED = `This page writes into a new tab, which the preview can't do. ${IN_BROWSER}`;

const FORM_STAYS = "Your form is sent again only if you reload.";

export type TabFacts = Pick<Tab, "id" | "kind" | "partition" | "folder" | "opener" | "writtenBy">;

interface OwnerParts {
  news: TabNews;
  windows: TabWindows;
  add(facts: TabFacts, open: (owner: WebViewOwner) => WebView): Tab;
  load(tab: Tab, url: string): unknown;
  destroy(tab: Tab): void;
  enterWindow(tab: Tab, own: TabWindow): void;
  popupsOf(opener: Tab): Tab[];
  /** Whether this is the tab in the panel that the user looks at. */
  isShown(tab: Tab): boolean;
  isInSight(tab: Tab): boolean;
  /** Whether the tab's project is just being deleted, with the cookies that the page had. */
  losesCookies(tab: Tab): boolean;
  changed(tab: Tab): void;
  loadFailed(tab: Tab, code: string): void;
  copied(tab: Tab): void;
  used(tab: Tab, input: ViewInput): void;
}

export function createPageOwners({ pages, desktop, mainWindow }: Host, parts: OwnerParts) {
  const { news, windows, add, load, destroy, enterWindow, popupsOf, isShown } = parts;
  const { report, fail, notify } = news;
  let isAsking = false;

  function ownerOf(tab: () => Tab): WebViewOwner {
    return {
      mayNavigate: (url, currentUrl) =>
        tab().kind === "browser" ? canNavigateBrowser(url, currentUrl) : /^(?:file|about):/.test(url),
      windowRequested: (request, accept) => openWindow(tab(), request, accept),
      programRequested(url, isEmpty) {
        // An agent has sent its tab there, so the user isn't asked whether to open the program.
        if (isEmpty && tab().agent) return;
        void askForProgram(tab(), url);
        if (isEmpty) close(tab());
      },
      chooseFiles: (options) =>
        desktop.dialog.open(windowOf(tab()), {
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
        parts.changed(tab());
      },
      loadFailed(code) {
        const reason = loadFailure(code, navigationState(tab()).url ?? "");
        fail(tab(), tab().view.state().isFormsAnswer ? `${reason} ${FORM_STAYS}` : reason);
        parts.loadFailed(tab(), code);
      },
      gone: (reason) => fail(tab(), `The preview process stopped (${reason}).`),
      closed: () => close(tab()),
      downloadRefused: () => notify(tab(), DOWNLOAD_REFUSED),
      copied: () => parts.copied(tab()),
      used: (input) => parts.used(tab(), input),
    };
  }

  const windowOf = ({ window }: Tab) => window?.window ?? mainWindow.window();

  function close(tab: Tab): void {
    const { id, opener } = tab;
    destroy(tab);
    if (!opener) pages.push(panel.onPreviewCloseKey, { id, isCleared: parts.losesCookies(tab) });
  }

  async function askForProgram(tab: Tab, address: string): Promise<void> {
    const link = programLink(address);
    if (!link || isAsking) return;
    isAsking = true;
    try {
      const choice = await desktop.dialog.message(windowOf(tab), {
        type: "question",
        message: link.question,
        detail: link.detail,
        buttons: ["Cancel", "Open"],
        defaultId: 0,
        cancelId: 0,
      });
      if (choice === 1) await desktop.shell.openExternal(link.url);
    } catch (error) {
      notify(tab, messageOf(error));
    } finally {
      isAsking = false;
    }
  }

  function openWindow(
    tab: Tab,
    ...[{ url, size, isForms }, accept]: Parameters<WebViewOwner["windowRequested"]>
  ): void {
    const popups = popupsOf(tab);
    const shown = tab.kind === "browser" && !tab.opener && [tab, ...popups].some(isInFront);
    const currentUrl = tab.view.state().url;
    const target = popupTarget({ url, currentUrl, sized: size !== null, shown, openPopups: popups.length });
    if (target === "window" && size && accept) {
      const popup = add(
        {
          id: `popup:${randomUUID()}`,
          kind: "browser",
          partition: tab.partition,
          folder: tab.folder,
          opener: tab,
          writtenBy: currentUrl,
        },
        accept,
      );
      popup.target = url;
      enterWindow(popup, windows.openForSignIn(size, tab.window));
      return;
    }
    const isBlank = /^(?:$|about:|blob:|data:)/.test(url);
    if (isForms || isBlank) {
      notify(tab, isForms ? FORM_REFUSED : BLANK_REFUSED);
      return;
    }
    const address = normalizeBrowserAddress(url);
    if (target !== "tab" || !address.ok) return;
    const opened = tab.opener ?? tab;
    if (opened.agent && !parts.isInSight(opened)) {
      // There is no column for a second tab, and the agent has only this one.
      if (checkAgentBrowserTarget(address.url).ok) void load(opened, address.url);
    } else pages.push(panel.onPreviewOpenUrl, { url: address.url, opener: opened.id });
  }

  function isInFront(tab: Tab): boolean {
    if (tab.window) return tab.window.window.isFocused();
    return isShown(tab) && mainWindow.window()?.isFocused() === true;
  }

  return ownerOf;
}
