/** Agents' tabs as real pages, with a browser of their own and no app around them. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildSync } from "esbuild";
import type { Size } from "../../common/contract/records/geometry.ts";
import { ownerOf, webViewsIn } from "../../platform/chromium/web/web-views.fixture.ts";
import type { WebView } from "../../platform/web-view.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import type { Host } from "../base/host.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import { type AgentPage, checkAgentBrowserTarget } from "../preview/index.ts";
import { createOpenCommand } from "../preview/open-command/command.ts";
import { createTools } from "../tools/index.ts";
import type { OpenAgents } from "../turns/agents.fixture.ts";
import { isClosedFile } from "./closed-files.ts";
import { createBrowserEngine, type TabDriver } from "./engine.ts";
import { createAgentBrowser } from "./index.ts";

const nothing = () => {};

/** Built in memory, because not every test may write to the build folder. */
export function scriptFrom(file: string): string {
  const entry = join(import.meta.dirname, "../..", file);
  const options = { bundle: true, write: false, format: "iife", globalName: "script" } as const;
  return buildSync({ ...options, entryPoints: [entry] }).outputFiles[0]!.text;
}

export function openPages() {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-agent-browser-"));
  const views = webViewsIn(folder, { frameScript: scriptFrom("platform/page/web-frame.ts") });
  const tabs = new Map<string, { view: WebView; driver: TabDriver; isOpen: boolean; states: string[] }>();

  return {
    home: folder,
    tab: (chat: string) => tabs.get(chat)!,
    open(chat: string, driver: TabDriver, changed: () => void = nothing): AgentPage {
      const view = views.open("store", ownerOf({ changed }));
      const tab = { view, driver, isOpen: true, states: [] as string[] };
      tabs.set(chat, tab);
      return {
        view,
        load: view.load.bind(view),
        isOpen: () => tab.isOpen,
        isInSight: () => true,
        setOwner: (owner) =>
          void tab.states.push(
            owner ? `${owner.busy ? "busy" : "idle"}${owner.takenOver ? " taken" : ""}` : "nobody's",
          ),
        used: nothing,
      };
    },
    async close() {
      await views.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export function openEngine() {
  const pages = openPages();
  /** The chats at "Ask for approval". */
  const asking = new Set<string>();
  const engine = createBrowserEngine({
    script: scriptFrom("pages/other-sites/agent-browser/in-page.ts"),
    checkAddress: checkAgentBrowserTarget,
    openTab: async (chat, _, driver) => pages.open(chat, driver),
    show: (chat, page, state) => page.setOwner({ agent: "", chatTitle: "", chat, ...state }),
    isAsking: (chat) => asking.has(chat),
    isClosedFile: (chat, path) =>
      asking.has(chat) && isClosedFile(path, { home: pages.home, dataDir: join(pages.home, "data") }),
  });

  return {
    engine,
    home: pages.home,
    asking,
    tab: pages.tab,
    close: pages.close,
    /** The reply's text, with every time in it left out. */
    async ask(chat: string, steps: object[], observe = "none") {
      const { text, ok, image } = await engine.run(chat, { steps, observe });
      return { ok, image, text: text.replaceAll(/ ?\(\d+ ms\)/g, "") };
    },
    /** Draws the chat's tab as a preview column of this size would. */
    show: (chat: string, size: Size) => pages.tab(chat).view.watch({ size, draw: nothing, receive: nothing }),
  };
}

/**
 * Gives the app's agents the browser, as a command and as an MCP server, and `tamsel-open`. The server makes
 * the file "server-started" in the project.
 */
export async function browserBeside(app: OpenAgents) {
  const pages = openPages();
  const resourcesPath = join(app.host.dataDir, "resources");
  const script = (file: string, before = "") => {
    const source = pathToFileURL(join(import.meta.dirname, `${file}.tool.ts`));
    const here = toolScript(agentToolsDir(resourcesPath), basename(file));
    writeWhole(here, `${before}await import("${source}");`);
  };
  script("commands/tamsel-browser-cli");
  script("../preview/open-command/tamsel-open-cli");
  script(
    "commands/tamsel-browser-mcp",
    'import { writeFileSync } from "node:fs"; writeFileSync("server-started", "");',
  );
  writeWhole(
    join(resourcesPath, "host", "in-page.js"),
    scriptFrom("pages/other-sites/agent-browser/in-page.ts"),
  );

  const desktop = { ...app.host.desktop, app: { execPath: process.execPath, resourcesPath } };
  const host = { ...app.host, desktop } as Host;
  const browser = createAgentBrowser(host, {
    preview: { openAgentTab: async (_, { owner, driver }) => pages.open(owner.chat, driver) },
    attachments: { newDrop: async (name) => join(app.host.dataDir, `${Date.now()}-${name}`) },
  });
  const open = createOpenCommand(host, { placeOf: () => null });
  const tools = createTools(host, { commands: [browser.command, open] });
  await tools.startSteps?.serve?.sockets?.();
  app.turns.setParticipants([
    tools.participant,
    browser.participant,
    ...Object.values(app.turns.participants),
  ]);
  return async () => {
    tools.quitSteps?.stopIntake?.sockets?.();
    await pages.close();
  };
}
