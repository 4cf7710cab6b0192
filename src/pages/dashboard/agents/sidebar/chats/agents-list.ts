/** The lower list: the chats of the open place, those that are working, or all of the workspace. */
import { describe, h } from "../../../../design/elements.ts";
import { workingAgentsShown } from "../../model/chats/chat-activity.ts";
import { agentLocation } from "../../model/chats/listed-chats.ts";
import { listWorktreeId } from "../../model/chats/selection.ts";
import { element } from "../../model/frame.ts";
import { shownSpaces } from "../../model/projects/shown-projects.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import type { Line } from "../list/lines.ts";
import { buildNavList, drawNavList, headingLine, type Notice } from "../list/nav-list.ts";
import { rowButton } from "../list/row-button.ts";
import { agentsForList, type ChatGroup } from "./agents-grouping.ts";
import { chatLine } from "./chat-row.ts";
import { unreadNotice } from "./unread-lists.ts";

type ListView = typeof state.agentListView;

const VIEWS: ListView[] = ["current", "active", "all"];

export function buildAgentsSection(): HTMLElement {
  const minimise = describe(rowButton("agent-minimise", "chevron-down"), "Minimise Agents");
  minimise.id = "agentMinimiseBtn";
  return h(
    "section",
    { class: "agent-pane-section agent-sessions-section", "aria-label": "Agent list" },
    h("div", { id: "agentSessionsHead", class: "agent-pane-header" }, h("h2", {}, "Agents"), minimise),
    h(
      "div",
      { id: "agentListTabs", class: "t-tabs", role: "tablist", "aria-label": "Agent views" },
      ...VIEWS.map(buildTab),
    ),
    buildNavList({ id: "agentNavList", role: "tabpanel" }, 4),
  );
}

export function renderSessions(): void {
  const view = state.agentListView;
  const working = workingAgentsShown().length;
  for (const each of VIEWS) paintTab(each, working);

  const list = element("agentNavList")!;
  list.setAttribute("aria-labelledby", tabId(view));
  const lines = agentsForList().flatMap(groupLines);
  drawNavList(list, {
    subject: view === "current" ? `${state.activeSpaceId} ${listWorktreeId()}` : view,
    lines,
    notice:
      unreadNotice(({ id }) => view !== "current" || id === state.activeSpaceId) ??
      (lines.length > 0 ? null : emptyNotice()),
  });
}

function groupLines({ key, heading, chats }: ChatGroup): Line[] {
  const locationOf = state.agentListView === "active" ? agentLocation : () => "";
  const rows = chats.map((chat) => chatLine(chat, { location: locationOf(chat) }));
  return heading ? [headingLine(key, heading), ...rows] : rows;
}

function emptyNotice(): Notice {
  if (state.agentListView !== "active")
    return { text: shownSpaces().length > 0 ? "No agents here yet" : "No projects yet" };
  return {
    text: "No agents running",
    action: { label: "View all agents", run: () => selectAgentListView("all") },
  };
}

function buildTab(view: ListView, index: number): HTMLElement {
  const keydown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: -1 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    selectAgentListView(VIEWS.at(step % VIEWS.length)!);
  };
  return h(
    "button",
    {
      id: tabId(view),
      type: "button",
      class: "t-tab",
      role: "tab",
      "aria-controls": "agentNavList",
      "data-agent-view": view,
      click: () => selectAgentListView(view),
      keydown,
    },
    tabLabel(view, 0),
  );
}

function paintTab(view: ListView, working: number): void {
  const tab = element(tabId(view))!;
  const isChosen = view === state.agentListView;
  const label = tabLabel(view, working);
  tab.ariaSelected = String(isChosen);
  tab.tabIndex = isChosen ? 0 : -1;
  if (tab.textContent !== label) tab.textContent = label;
}

function selectAgentListView(view: ListView): void {
  state.agentListView = view;
  redraw.lists();
  element(tabId(view))!.focus();
}

function tabLabel(view: ListView, working: number): string {
  return { current: "Current", active: `Active (${working})`, all: "All" }[view];
}

function tabId(view: ListView): string {
  return `agentListTab-${view}`;
}
