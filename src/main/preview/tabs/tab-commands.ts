/** What the user does with a tab's page, by buttons and by keys. */
import { stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { Answer } from "../../../common/contract/answers.ts";
import { zpPreviewWindow } from "../../../common/contract/preview-window.ts";
import type { PageCommand } from "../../../common/contract/records/preview.ts";
import type { ViewKey } from "../../../common/contract/records/web-view.ts";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import {
  captureKey,
  isAddressKey,
  isCloseTabKey,
  isReloadKey,
  isReopenTabKey,
  zoomKey,
} from "../../../common/rules/preview/keys.ts";
import type { Host } from "../../base/host.ts";
import { answerWith } from "../../base/page-registry.ts";
import { navigationState, type Tab } from "./tab.ts";
import { checkAgentBrowserTarget } from "./targets.ts";

const { members: panel } = zpAgent;

interface TabLoads {
  load(tab: Tab, url: string): unknown;
  report(tab: Tab): void;
}

export function createTabCommands(host: Host, { load, report }: TabLoads) {
  const { pages, desktop, mainWindow } = host;
  /** The tabs that ask whether to send a form again. The key that led there may be pressed once more. */
  const asking = new Set<Tab>();

  async function reload(tab: Tab): Promise<void> {
    const { kind, view, target } = tab;
    if (kind === "pdf") view.renew(target);
    else if (!view.state().isFormsAnswer || (await maySendAgain(tab))) view.reload();
    // Nothing is loaded, but the page that asked for it shows the tab as loading by now.
    else report(tab);
  }

  async function maySendAgain(tab: Tab): Promise<boolean> {
    if (asking.has(tab)) return false;
    asking.add(tab);
    try {
      const choice = await desktop.dialog.message(tab.window?.window ?? mainWindow.window(), {
        type: "question",
        message: "Send the form again?",
        detail:
          "This page came as the answer to a form. To reload it, the form is sent once more, and what it did may be done twice.",
        buttons: ["Cancel", "Send again"],
        defaultId: 0,
        cancelId: 0,
      });
      return choice === 1 && tab.view.state().isFormsAnswer;
    } catch {
      return false;
    } finally {
      asking.delete(tab);
    }
  }

  function command(tab: Tab, asked: PageCommand): Answer {
    const { view } = tab;
    if (asked.action === "back" || asked.action === "forward") view.go(asked.action === "back" ? -1 : 1);
    else if (asked.action === "reload") void reload(tab);
    else if (asked.action === "stop") view.stop();
    else if (asked.action === "zoom") view.zoom(asked.step);
    else if (asked.action === "navigate" && tab.kind === "browser") {
      const checked = checkAgentBrowserTarget(asked.url);
      if (!checked.ok) return checked;
      void load(tab, checked.url);
    } else return { ok: false, error: "Unknown preview action." };
    return { ok: true };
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
      if (!key.repeat) void reload(tab);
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

  function agentControl(tab: Tab | undefined, action: unknown): { ok: boolean; error?: string } {
    if (!tab?.agent) return { ok: false, error: "That tab is closed." };
    if (action !== "take-over" && action !== "hand-back") return { ok: false, error: "Unknown action." };
    return { ok: tab.agent.driver.control(action) };
  }

  async function openOutside(tab: Tab): Promise<Answer> {
    const { url = "" } = navigationState(tab);
    if (!/^(?:https?|file):/.test(url)) return { ok: false, error: "This page has no address to open." };
    const { shell } = desktop;
    return answerWith(() =>
      url.startsWith("file:") ? shell.openPath(fileURLToPath(url)) : shell.openExternal(url),
    );
  }

  /** Opens a file whose path was typed in a tab's own window, in the same way as the column does. */
  async function openFile({ folder }: Tab, typed: string): Promise<Answer<{ url: string }>> {
    const path = typed.startsWith("~/")
      ? join(host.home, typed.slice(2))
      : resolve(folder || host.home, typed);
    const facts = await stat(path).catch(() => null);
    if (!facts?.isFile()) return { ok: false, error: `No file at ${typed}` };
    if (kindForPath(path) === "html") return { ok: true, url: pathToFileURL(path).href };
    pages.push(panel.onPreviewOpenPath, { path });
    mainWindow.window()?.focus();
    return { ok: true, url: "" };
  }

  return {
    command,
    reload,
    takeKey,
    agentControl,
    /** What the page of the tab's own window may ask. */
    ofWindow: (tab: Tab) => ({
      hello: () =>
        ({
          ok: true,
          state: navigationState(tab),
          hasToolbar: !tab.opener,
          agent: tab.agent?.owner ?? null,
        }) as const,
      agentControl: (action: unknown) => agentControl(tab, action),
      command: (asked: PageCommand) => command(tab, asked),
      openFile: (typed: string) => openFile(tab, typed),
      openOutside: () => openOutside(tab),
      dock: () => tab.window?.window.close(),
    }),
  };
}
