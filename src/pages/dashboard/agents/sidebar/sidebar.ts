/** The left bar as a whole. */
import { changeEventOf } from "../../../../common/contract/switches.ts";
import { isSecondClick } from "../../../design/double-click.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { switches } from "../../../shared/switches.ts";
import { coversPages } from "../../../shared/web-view/covers.ts";
import { workingAgentsShown } from "../model/chats/chat-activity.ts";
import {
  openProjectIsListed,
  readFailedListsAgain,
  viewHasStarted,
} from "../model/chats/chat-list-loading.ts";
import { lookForLostAgain } from "../model/chats/lost-chats.ts";
import { element, viewIsShown } from "../model/frame.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { buildAgentsSection, renderSessions } from "./chats/agents-list.ts";
import { bindPaneResizers, reclampPaneSizes } from "./layout/dividers.ts";
import { bindNavListInsets } from "./layout/list-insets.ts";
import { bindAgentsMinimise, restoreAgentsMinimised } from "./layout/minimise-agents.ts";
import { refitWhenFontChanges } from "./list/fit-names.ts";
import { FOLDS } from "./list/folds.ts";
import { buildMemoryChip, pollMemoryUsage } from "./memory-chip.ts";
import { defaultAgent, startDefaultAgent } from "./new-agent.ts";
import { bindDragging } from "./projects/dragging.ts";
import { FOLDER_DIFFS, folderDiffs } from "./projects/folder-diffs.ts";
import { buildProjectsSection, renderSpaces } from "./projects/projects-list.ts";
import {
  followTreeSwitch,
  loadTreeLayout,
  preferLists,
  treeMode,
  unfoldPlaceOf,
} from "./projects/tree-layout.ts";
import { buildWorkspaceSwitcher, renderWorkspaceSwitcher } from "./workspace-switcher.ts";

/** The rows say how many minutes ago a chat spoke. */
const CLOCK_TICK_MS = 30_000;
/** How soon a project is noticed whose disk is back. */
const AWAY_TICK_MS = 5000;
/** How often the uncommitted lines are counted again, since nobody tells when files change. */
const DIFF_TICK_MS = 15_000;

export const sidebar: ViewPart = {
  slot: "left",
  build: () => [
    buildSidebar(),
    buildDivider({ id: "agentNavResizer", orientation: "vertical", label: "Resize the sidebar" }),
  ],
  start: bindSidebar,
  load() {
    loadTreeLayout();
    reclampPaneSizes(workspace());
    restoreAgentsMinimised(workspace());
  },
  shown: () => reclampPaneSizes(workspace()),
  hears: { "chat-opened": unfoldPlaceOf },
  follows: ["lists", FOLDS, FOLDER_DIFFS],
  draw: renderSidebar,
};

function buildSidebar(): HTMLElement {
  return h(
    "nav",
    { class: "agent-nav-pane", "aria-label": "Projects and agents" },
    h("div", { class: "agent-nav-head" }, buildWorkspaceSwitcher(), buildMemoryChip()),
    h(
      "div",
      { class: "agent-new-row" },
      h(
        "button",
        {
          id: "agentNewAgentBtn",
          type: "button",
          class: "agent-nav-item",
          "data-tip": "New agent in Default",
          click: (event: MouseEvent) => isSecondClick(event) || startDefaultAgent(),
        },
        h("span", { class: "agent-place-mark" }, iconElement("compose")),
        "New agent",
      ),
    ),
    buildProjectsSection(),
    buildDivider({ id: "agentPaneRule", orientation: "horizontal", label: "Resize the projects list" }),
    buildAgentsSection(),
    h(
      "button",
      {
        id: "agentBar",
        type: "button",
        hidden: true,
        "aria-expanded": "false",
        "aria-label": "Show Agents",
        "data-tip": "Show Agents",
      },
      "Agents",
      h("span", { id: "agentBarMeta" }),
      iconElement("chevron-down", 14),
    ),
  );
}

function buildDivider({
  id,
  orientation,
  label,
}: Record<"id" | "orientation" | "label", string>): HTMLElement {
  return h("div", {
    id,
    role: "separator",
    tabindex: 0,
    "aria-orientation": orientation,
    "aria-label": label,
    "data-tip": "Drag to resize. Double-click to reset.",
  });
}

function bindSidebar(): void {
  bindPaneResizers(workspace());
  bindAgentsMinimise(workspace());
  const pane = workspace().querySelector<HTMLElement>(".agent-nav-pane")!;
  bindNavListInsets(pane);
  // A hidden sidebar can slide over the pages for a moment.
  coversPages(pane);
  refitWhenFontChanges();
  setInterval(() => {
    if (!viewIsShown()) return;
    redraw.lists();
    void lookForLostAgain();
  }, CLOCK_TICK_MS);
  setInterval(() => {
    if (viewIsShown()) void readFailedListsAgain();
  }, AWAY_TICK_MS);
  setInterval(() => {
    if (viewIsShown() && !document.hidden && !treeMode() && folderDiffs.byFolder.size > 0)
      redraw.topic(FOLDER_DIFFS);
  }, DIFF_TICK_MS);
  bindDragging(element("agentSpacesList")!);
  pollMemoryUsage();
  // Only Settings sends this. The switch's first reading leaves the stored layout alone.
  window.addEventListener(changeEventOf("agentChatsInProjects"), (event) => {
    if ((event as CustomEvent).detail.enabled === true) preferLists(false);
  });
}

function renderSidebar(): void {
  const newAgent = element("agentNewAgentBtn")!;
  newAgent.parentElement!.hidden = !switches.agentNewButton;
  // Not `disabled`, which would drop the keyboard's focus.
  newAgent.ariaDisabled = String(defaultAgent.starting);

  renderWorkspaceSwitcher();
  followTreeSwitch();
  workspace().classList.toggle("chats-in-projects", treeMode());
  if (viewHasStarted() || state.spaces.length > 0) renderSpaces();
  if (openProjectIsListed() && !treeMode()) renderSessions();
  renderAgentsBar();
}

/** The line that stands for the Agents section while that is minimised. */
function renderAgentsBar(): void {
  const count = workingAgentsShown().length;
  const working = count > 0 ? `${count} working` : "";
  const meta = element("agentBarMeta")!;
  if (meta.textContent === working) return;
  meta.replaceChildren(...(working ? [h("span", { class: "t-dot t-dot--live" }), working] : []));
  element("agentBar")!.ariaLabel = working ? `Show Agents, ${working}` : "Show Agents";
}

function workspace(): HTMLElement {
  return element("agentWorkspace")!;
}
