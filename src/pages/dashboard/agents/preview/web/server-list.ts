/** What an empty tab shows: the dev servers that the chat's folder can run. A started one opens in the tab that asked. */
import type {
  DevServer,
  DevServerList,
  DevServerState,
} from "../../../../../common/contract/records/preview.ts";
import { h } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { spinnerElement } from "../../../../design/markup.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { fillOnce } from "../../model/controls.ts";
import { ownState } from "../../model/own-state.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { emptyState, statusNode, textButton } from "../../model/preview/controls.ts";
import type { PreviewTab, TabStatus } from "../../model/preview/tabs.ts";
import { activeTab, allTabs } from "../tabs/places.ts";
import { sendTo } from "../tabs/web-tabs.ts";

type Failure = Pick<DevServerState, "error" | "log">;

const servers = ownState(() => ({
  /** The folder that was last asked about; null before the first time. */
  cwd: null as string | null,
  /** Null until that folder's answer has come. */
  list: null as (DevServerList & { error?: string }) | null,
  reads: 0,
  failures: new Map<string, Failure>(),
}));

const serverKey = (cwd: string | null, id: string) => `${cwd}\n${id}`;

export async function loadServers(): Promise<void> {
  const cwd = workFolder()?.cwd ?? "";
  const read = ++servers.reads;
  if (cwd !== servers.cwd) Object.assign(servers, { cwd, list: null });
  const none: DevServerList = { servers: [], source: "" };
  const answer = cwd
    ? await answerOf(window.zpAgent.previewServers({ cwd }))
    : { ok: true as const, ...none };
  if (read !== servers.reads) return;
  servers.list = answer.ok ? answer : { ...none, error: answer.error || "Could not read the server list." };
  for (const { id, url } of servers.list.servers) if (url) servers.failures.delete(serverKey(cwd, id));
  redrawPreview();
}

/** Pushes and the answer to a start may come in either order. */
export function applyServerState(state: Omit<DevServerState, "name">): void {
  const { cwd, id, status, url, port, error, log } = state;
  const key = serverKey(cwd, id);
  const listed = cwd === servers.cwd ? servers.list?.servers.find((server) => server.id === id) : undefined;
  const isOver = status === "error" || status === "stopped";
  if (listed) {
    Object.assign(listed, { status: isOver ? "idle" : status, url, port: port ?? listed.port });
    listed.isForeign = false;
    // A list that is on its way was read before this.
    servers.reads++;
  }
  if (error && status !== "stopped") servers.failures.set(key, { error, log });
  else servers.failures.delete(key);

  for (const tab of allTabs().filter(({ pendingServer }) => pendingServer === key)) {
    if (status === "running" && !error) openServerPage(tab, { name: listed?.name ?? tab.label, url });
    else if (isOver) tab.pendingServer = "";
  }
  redrawPreview();
}

export function createServerList() {
  const element = h("div", { class: "agent-servers" });

  /** A page that could not be loaded stands above the list: its server may have to be started again. */
  function drawn(failure?: TabStatus): HTMLElement {
    const folder = workFolder();
    if ((folder?.cwd ?? "") !== servers.cwd) void loadServers();
    const showing = JSON.stringify([folder, servers.list, [...servers.failures], failure]);
    // A row that is built anew would drop the focus, with which the user has just started its server.
    const focusedRow = element.querySelector<HTMLElement>("[data-server]:focus-within")?.dataset.server;
    fillOnce(element, showing, () => {
      const list = servers.list ? listNodes(servers.list, folder?.label) : [];
      if (!failure) return list;
      return [statusNode(failure), ...(servers.list?.servers.length ? list : [])];
    });
    if (focusedRow && !element.contains(document.activeElement))
      element.querySelector<HTMLElement>(`[data-server="${CSS.escape(focusedRow)}"] button`)?.focus();
    return element;
  }

  return { drawn };
}

function listNodes(
  { servers: rows, source, error }: NonNullable<typeof servers.list>,
  where?: string,
): Node[] {
  if (error) return [emptyState(iconElement("warning", 28), "The server list could not be read", error)];
  const advice = where
    ? `Enter an address above. To start your app from here, add .claude/launch.json to “${where}”.`
    : "Enter an address or search above.";
  if (rows.length === 0) return [emptyState(iconElement("globe", 28), "New browser tab", advice)];
  const origin =
    source === "launch"
      ? `Runs in “${where}”. Edit this list in .claude/launch.json.`
      : `Runs in “${where}”, from the scripts in package.json.`;
  return [
    h("ul", { class: "agent-server-list", "aria-label": "Servers" }, ...rows.map(serverRow)),
    h(
      "p",
      { class: "agent-server-hint" },
      "Run a server to preview your app, or enter an address above.",
      h("br"),
      origin,
    ),
  ];
}

function serverRow(server: DevServer): HTMLElement {
  const { id, name, status, port, isForeign } = server;
  const failure = servers.failures.get(serverKey(servers.cwd, id));
  const shown = () => servers.list?.servers.find((one) => one.id === id) ?? server;
  return h(
    "li",
    { class: failure ? "agent-server is-failed" : "agent-server", "data-server": id },
    h(
      "div",
      { class: "agent-server-line" },
      iconElement("terminal"),
      h("span", { class: "agent-server-name", "data-tip": name }, name),
      status === "starting" && h("span", { class: "agent-server-note" }, spinnerElement("sm"), " Starting…"),
      status === "running" && h("span", { class: "agent-server-note is-running" }, "Running"),
      h("span", { class: "agent-server-port" }, port ? `:${port}` : ""),
      status === "running" && server.url && textButton("Open", () => openServerPage(activeTab()!, shown())),
      status === "idle" &&
        iconButton("play", failure ? `Try ${name} again` : `Start ${name}`, () =>
          startServer(activeTab()!, id),
        ),
      status !== "idle" && !isForeign && iconButton("stop", `Stop ${name}`, () => stopServer(id)),
    ),
    failure && h("p", { class: "agent-server-error", role: "alert" }, failure.error),
    failure?.log &&
      h(
        "details",
        { class: "t-fold", toggle: showEnd },
        h("summary", {}, iconElement("chevron-right", 12), "Show output"),
        h("pre", { tabindex: 0 }, failure.log),
      ),
  );
}

/** Scrolls to the end of a server's output, which says what went wrong. */
function showEnd({ currentTarget }: Event): void {
  const output = (currentTarget as HTMLElement).querySelector("pre")!;
  output.scrollTop = output.scrollHeight;
}

async function startServer(tab: PreviewTab, id: string): Promise<void> {
  const cwd = servers.cwd!;
  tab.pendingServer = serverKey(cwd, id);
  assume(cwd, id, "starting");
  const answer = await answerOf(window.zpAgent.previewServerStart({ cwd, id }));
  if (!answer.ok) {
    assume(cwd, id, "error", answer.error || "Could not start the server.");
    // Its port may be taken because it runs already.
    void loadServers();
  }
  // Other states are shown already, or pushed. Applied here, they could undo a stop and a second start.
  else if (answer.server.status === "running") applyServerState({ ...answer.server, cwd });
}

function stopServer(id: string): void {
  const cwd = servers.cwd!;
  assume(cwd, id, "stopped");
  window.zpAgent.previewServerStop({ cwd, id }).catch(() => {});
}

function assume(cwd: string, id: string, status: DevServerState["status"], error = ""): void {
  applyServerState({ cwd, id, status, error, url: "", port: null, log: "" });
}

function openServerPage(tab: PreviewTab, { name, url }: Pick<DevServer, "name" | "url">): void {
  if (!url) return;
  tab.label = name;
  sendTo(tab, url);
}
