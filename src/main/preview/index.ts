/**
 * The preview column's side in the main process: the pages of its web and PDF tabs, files and dev servers. All are loaded
 * on first use, so that they cost nothing until somebody opens the column.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import { zpPreviewWindow, zpWebView } from "../../common/contract/preview-window.ts";
import type { AgentTabOwner } from "../../common/contract/records/preview.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { compactSpaces } from "../../common/rules/projects/agent-place.ts";
import type { WebView } from "../../platform/web-view.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import type { Chats } from "../chats/index.ts";
import type { AgentShell } from "../clis/index.ts";
import type { FolderUser, Git } from "../projects/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { Turns } from "../turns/index.ts";
import type { Files } from "./files/files.ts";
import { createKeptTexts } from "./files/kept-texts.ts";
import { followShownFile } from "./files/shown-file.ts";
import { createOpenCommand } from "./open-command/command.ts";
import { createPreviewPlaces, type PreviewPlaces } from "./places.ts";
import type { DevServers, RunningServer } from "./servers/dev-servers.ts";
import type { AgentPage } from "./tabs/agent-tabs.ts";
import type { AgentDriver } from "./tabs/tab.ts";
import type { Tabs, WebTabFollower } from "./tabs/tabs.ts";

export type { RunningServer } from "./servers/dev-servers.ts";
export type { AgentPage } from "./tabs/agent-tabs.ts";
export { checkAgentBrowserTarget } from "./tabs/targets.ts";

export interface PreviewNeeds {
  chats: Pick<Chats, "onChatEvent">;
  turns: Pick<Turns, "isAnswering">;
  shell: AgentShell;
  git: Git;
  /** Called with the folders of all projects whenever the user's list has changed. */
  projectsListed(folders: string[]): void;
  /** What tells a new page the theme. */
  themeArguments(): string[];
}

export interface Preview extends Domain, Pick<PreviewPlaces, "placeOf"> {
  readonly folderUser: FolderUser;
  readonly command: AgentCommand;
  /** Of all projects in the user's list. */
  projectFolders(): string[];
  /** The dev servers that the user has started. */
  devServers(): RunningServer[];
  /**
   * Opens a tab among those of the folder's place, behind what the user sees. The caller loads the address.
   */
  openAgentTab(
    url: string,
    asked: { owner: AgentTabOwner; folder: string; driver: AgentDriver },
  ): Promise<AgentPage>;
  /** The page of a web tab. Null when there is none of that id. */
  webTab(id: string): Promise<WebView | null>;
  /** Hears of every web tab from then on. */
  followWebTabs(follower: WebTabFollower): void;
}

export function createPreview(
  host: Host,
  { chats, turns, shell, git, projectsListed, themeArguments }: PreviewNeeds,
): Preview {
  const { clock, dataDir } = host;
  const places = createPreviewPlaces(join(dataDir, "agent-preview-places.json"));
  const stateFile = join(dataDir, "dev-servers.json");

  const followers: WebTabFollower[] = [];
  const tabs = onFirstUse(async () => {
    const [{ createTabs }, views] = await Promise.all([import("./tabs/tabs.ts"), host.desktop.webViews()]);
    const { placeOf } = places;
    return createTabs(host, views, {
      themeArguments,
      followers,
      placeOf,
      isAnswering: turns.isAnswering,
      serverFolderOf: (url) => servers.loaded?.folderOf(url) ?? "",
    });
  });
  chats.onChatEvent((event) => {
    if (event.kind === "activity" && event.startedAt === 0) tabs.loaded?.chatRests(event.chatId);
  });
  const servers = onFirstUse(async () =>
    (await import("./servers/dev-servers.ts")).createDevServers({
      shell,
      clock,
      stateFile,
      onChange: (state) => host.pages.push(zpAgent.members.onPreviewServerState, state),
    }),
  );

  const followFile = followShownFile((path) =>
    host.pages.push(zpAgent.members.onPreviewFileWritten, { path }),
  );
  const files = onFirstUse(async () => (await import("./files/files.ts")).createFiles(host, { shell, git }));

  const devServers = () => servers.loaded?.running() ?? [];

  async function cleanupLeftovers(): Promise<void> {
    const stopped = existsSync(stateFile) ? await (await servers.load()).cleanupLeftovers() : 0;
    if (stopped > 0) host.log(`[tamsel] stopped ${stopped} dev server(s) left by the last run`);
  }

  return {
    command: createOpenCommand(host, places),
    placeOf: places.placeOf,
    projectFolders: places.folders,
    devServers,
    openAgentTab: async (url, { folder, ...asked }) =>
      (await tabs.load()).openForAgent(url, { ...asked, folder, place: places.placeOf(folder) }),
    followWebTabs: (follower) => void followers.push(follower),
    webTab: async (id) => (await tabs.load()).webTab(id),
    folderUser: {
      worksIn: (folder) => (servers.loaded?.runsIn(folder) ? "server" : undefined),
      moved: ({ source, destination }) => tabs.loaded?.folderMoved(source, destination),
      async deleted({ covers, projectIds, worktreeId }) {
        servers.loaded?.stopWhere(covers);
        // A worktree shares its project's cookie store.
        if (!worktreeId) await (await tabs.load()).forgetStores(projectIds);
      },
    },

    operations(registry) {
      registry.onNotice(zpAgent.members.setPreviewPlaces, (_, list) => {
        places.set(list);
        projectsListed(compactSpaces(list).map(({ path }) => path));
        // A dashboard sends this list first when it has loaded. So now it can be given its tabs.
        tabs.loaded?.showAgentTabs();
        tabs.loaded?.giveBackTabs();
      });
      tabOperations(registry, tabs.load);
      windowOperations(registry, tabs.load);
      serverOperations(registry, servers.load);
      fileOperations(registry, files.load);
      registry.onNotice(zpAgent.members.previewFollowFile, (_, shown) =>
        followFile(shown && { path: textOf(shown.path), version: textOf(shown.version) }),
      );
      const texts = createKeptTexts(join(dataDir, "preview-edits"));
      const { members } = zpAgent;
      registry.handle(members.previewKeepText, (_, { id, text }) =>
        texts.keep(textOf(id), text === null ? null : textOf(text)).catch(refusalOf),
      );
      registry.handle(members.previewKeptText, (_, { id }) => texts.read(textOf(id)).catch(refusalOf));
    },
    running: () => ({ servers: devServers().length }),
    startSteps: { prepare: { "dev servers of the last run": cleanupLeftovers } },
    quitSteps: {
      release: {
        "dev servers": () => servers.loaded?.stopAll(),
        tabs: () => tabs.loaded?.destroyAll(),
        slides: () => files.loaded?.stop(),
        "shown file": () => followFile(null),
      },
    },
  };
}

function tabOperations(registry: PageRegistry, tabs: () => Promise<Tabs>): void {
  const { members } = zpAgent;
  const refused = { ok: false, error: "Only the dashboard can move a tab." } as const;
  registry.onNotice(members.previewExpectPage, async (_, partition) => (await tabs()).expectPage(partition));
  registry.handle(members.previewShowNative, async ({ page }, tab) => (await tabs()).show(page, tab));
  registry.handle(members.previewFilledIn, async (_, ids) => (await tabs()).filledIn(ids));
  registry.handle(members.previewCloseNative, async (_, id) => (await tabs()).close(id));
  registry.handle(members.previewNativeCommand, async (_, command) => (await tabs()).command(command));
  registry.handle(members.previewAgentControl, async (_, { id, action }) =>
    (await tabs()).agentControl(id, action),
  );
  registry.handle(members.previewDetach, async (_, { id, at }) => (await tabs()).detach(id, at), { refused });
  registry.handle(members.previewAttach, async (_, { id }) => (await tabs()).attach(id), { refused });
  registry.handle(members.previewWindowFocus, async (_, { id }) => (await tabs()).focusWindow(id));
  registry.onNotice(members.previewWindowDrag, async (_, { id, at, done }) =>
    (await tabs()).drag(id, at, done),
  );
  registry.handle(zpWebView.members.watch, async ({ page }, shown) => (await tabs()).watch(page, shown));
  registry.onNotice(zpWebView.members.input, async ({ page }, id, input) =>
    (await tabs()).input(page, id, input),
  );
}

function windowOperations(registry: PageRegistry, tabs: () => Promise<Tabs>): void {
  const { members } = zpPreviewWindow;
  const closed = { ok: false, error: "That tab is closed." } as const;
  registry.handle(members.hello, async ({ page }) => (await tabs()).ofWindow(page)?.hello() ?? closed);
  registry.handle(
    members.command,
    async ({ page }, asked) => (await tabs()).ofWindow(page)?.command(asked) ?? closed,
  );
  registry.handle(
    members.openFile,
    async ({ page }, typed) => (await tabs()).ofWindow(page)?.openFile(textOf(typed)) ?? closed,
  );
  registry.handle(
    members.agentControl,
    async ({ page }, { action }) => (await tabs()).ofWindow(page)?.agentControl(action) ?? closed,
  );
  registry.handle(
    members.openExternal,
    async ({ page }) => (await tabs()).ofWindow(page)?.openOutside() ?? closed,
  );
  registry.onNotice(members.dock, async ({ page }) => (await tabs()).ofWindow(page)?.dock());
}

function serverOperations(registry: PageRegistry, servers: () => Promise<DevServers>): void {
  const { members } = zpAgent;
  const folderOf = (value: unknown) => textOf(value).trim();
  registry.handle(members.previewServers, async (_, { cwd }) => (await servers()).list(folderOf(cwd)));
  registry.handle(members.previewServerStart, async (_, { cwd, id }) =>
    (await servers()).start(folderOf(cwd), id),
  );
  registry.handle(members.previewServerStop, async (_, { cwd, id }) => {
    (await servers()).stop(folderOf(cwd), id);
    return { ok: true };
  });
  registry.handle(members.previewServersStopIn, async (_, payload) => {
    const { folders, cwd } = fieldsOf(payload);
    const { stopIn } = await servers();
    const counts = (Array.isArray(folders) ? folders : [cwd]).map((folder) => stopIn(folderOf(folder)));
    return { ok: true, stopped: counts.reduce((sum, count) => sum + count, 0) };
  });
}

function fileOperations(registry: PageRegistry, files: () => Promise<Files>): void {
  const { members } = zpAgent;
  const pathOf = (payload: unknown) => textOf(fieldsOf(payload).path);
  registry.handle(members.previewReadFile, async (_, payload) => (await files()).read(pathOf(payload)));
  registry.handle(members.previewSlidesPdf, async (_, payload) => (await files()).slidesPdf(pathOf(payload)));
  registry.handle(members.previewSaveCsv, async (_, edit) => (await files()).save("csv", edit));
  registry.handle(members.previewSaveMarkdown, async (_, edit) => (await files()).save("markdown", edit));
}
