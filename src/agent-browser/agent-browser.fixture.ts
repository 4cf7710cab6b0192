/** The engine on real pages, with a browser of its own and no app around it. */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BUILD } from "../../scripts/build.ts";
import { provideBuild } from "../../test/build.ts";
import type { Size } from "../contract/records/geometry.ts";
import { findBrowser } from "../platform/chromium/find-browser.ts";
import { createWebViews } from "../platform/chromium/web/index.ts";
import type { WebView } from "../platform/web-view.ts";
import { checkAgentBrowserTarget } from "../preview/index.ts";
import { createBrowserEngine, type TabDriver } from "./engine.ts";

export async function openEngine() {
  await provideBuild();
  const folder = mkdtempSync(join(tmpdir(), "tamsel-agent-browser-"));
  const bounds = { x: 0, y: 0, width: 1440, height: 900 };
  const views = createWebViews({
    os: "linux",
    browser: {
      program: findBrowser({ os: "linux", env: process.env })!,
      profile: folder,
      display: false,
      isRoot: process.getuid?.() === 0,
    },
    frameScript: readFileSync(join(BUILD, "host", "web-frame.js"), "utf8"),
    clipboard: { async writeText() {}, writeImage: async () => true },
    displays: () => [{ id: 1, bounds, workArea: bounds, scaleFactor: 1 }],
    look: () => ({ tone: "light", background: "#ffffff" }),
  });
  const nothing = () => {};
  const tabs = new Map<string, { view: WebView; driver: TabDriver; isOpen: boolean; states: string[] }>();

  const engine = createBrowserEngine({
    script: readFileSync(join(BUILD, "host", "in-page.js"), "utf8"),
    checkAddress: checkAgentBrowserTarget,
    async openTab(chat, _, driver) {
      const view = views.open("store", {
        mayNavigate: () => true,
        windowRequested: nothing,
        chooseFiles: async () => [],
        loadStarted: nothing,
        changed: nothing,
        loadFailed: nothing,
        gone: nothing,
        closed: nothing,
        downloadRefused: nothing,
        copied: nothing,
      });
      const tab = { view, driver, isOpen: true, states: [] as string[] };
      tabs.set(chat, tab);
      return {
        view,
        load: view.load.bind(view),
        isOpen: () => tab.isOpen,
        isInSight: () => true,
        setOwner: nothing,
        used: nothing,
      };
    },
    show: (chat, _, { busy, takenOver }) =>
      void tabs.get(chat)!.states.push(`${busy ? "busy" : "idle"}${takenOver ? " taken" : ""}`),
  });

  return {
    engine,
    tab: (chat: string) => tabs.get(chat)!,
    /** The reply's text, with every time in it left out. */
    async ask(chat: string, steps: object[], observe = "none") {
      const { text, ok, image } = await engine.run(chat, { steps, observe });
      return { ok, image, text: text.replaceAll(/ ?\(\d+ ms\)/g, "") };
    },
    /** As a column of this size would. */
    show: (chat: string, size: Size) => tabs.get(chat)!.view.watch({ size, receive: nothing }),
    async close() {
      await views.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
