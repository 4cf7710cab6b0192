/** The Agents view, put together: built once, bound once, and then filled from the page's store and the disk. */
import { h } from "../../design/elements.ts";
import { onSwitchChange } from "../shared/switches.ts";
import { bindComposer, bindComposerWindow, loadComposerStores, loadModels } from "./composer/index.ts";
import { bindChatPane, buildChatPane, initSplit } from "./conversation/index.ts";
import { draw } from "./drawing.ts";
import { refreshChats } from "./model/chats/chat-list.ts";
import { focusComposer } from "./model/chats/message-box.ts";
import { reportVisibleChats } from "./model/chats/visible-chats.ts";
import { element, viewIsShown } from "./model/frame.ts";
import { adoptRunningTurns } from "./model/live/turn-events.ts";
import { pane } from "./model/panes.ts";
import { redraw } from "./model/redraw.ts";
import { anyAnswering } from "./model/sending/send-state.ts";
import { state } from "./model/state.ts";
import { alignWindowButtons } from "./shell/agent-window-buttons.ts";
import { buildCrumb } from "./shell/crumb.ts";
import { bindKeys } from "./shell/keys.ts";
import { bindPushes } from "./shell/push-subscriptions.ts";
import { bindSidebar, buildSidebar, loadSidebarStores, settleWorkspace } from "./sidebar/index.ts";
import { bindPaneResizers } from "./sidebar/layout/dividers.ts";
import { bindNavListInsets } from "./sidebar/layout/list-insets.ts";
import { bindAgentsMinimise } from "./sidebar/layout/minimise-agents.ts";

/** What the view asks of the page around it. */
export interface ViewHost {
  /** Makes the view the screen that is shown. */
  show(): void;
  /** Whether any chat is answering. */
  setBusy(busy: boolean): void;
}

export function buildAgentsView(): HTMLElement {
  return h(
    "div",
    { class: "agents-view" },
    buildCrumb(),
    h(
      "div",
      { id: "agentWorkspace", class: "agent-workspace" },
      buildSidebar(),
      h("div", {
        id: "agentNavResizer",
        role: "separator",
        tabindex: 0,
        "aria-orientation": "vertical",
        "aria-label": "Resize the sidebar",
        "data-tip": "Drag to resize. Double-click to reset.",
      }),
      h("div", { id: "agentSplit" }, buildChatPane()),
    ),
  );
}

/** For a view that is in the page. Answers the function that fills it, which never fails. */
export function bindAgentsView(host: ViewHost): () => Promise<void> {
  const workspace = element("agentWorkspace")!;
  // First: later panes are copies of this one as it is before anything is drawn into it.
  initSplit();
  redraw.answerWith((asked) => {
    draw(asked);
    host.setBusy(anyAnswering());
  });
  const fitDividers = bindPaneResizers(workspace);
  const restoreMinimised = bindAgentsMinimise(workspace);
  bindNavListInsets(workspace.querySelector(".agent-nav-pane")!);
  bindSidebar();
  bindChatPane(pane());
  bindComposer(pane());
  bindComposerWindow();
  bindKeys();
  alignWindowButtons();
  bindPushes(host.show);
  onSwitchChange(() => redraw.all());
  followVisibility(fitDividers);

  return async () => {
    fitDividers();
    restoreMinimised();
    await fill().catch(showFailure);
  };
}

async function fill(): Promise<void> {
  loadSidebarStores();
  loadComposerStores();
  // It may take seconds, and nothing below waits for it.
  const models = loadModels();
  const repoPaths = state.spaces.map((space) => space.path);
  if (repoPaths.length > 0) window.zpAgent.jobWatchScan({ repoPaths }).catch(() => {});
  await settleWorkspace();
  // This also comes back to the last chat, and has it read.
  await refreshChats();
  adoptRunningTurns();
  redraw.all();
  redraw.now();
  focusComposer();
  await models;
}

function showFailure(error: unknown): void {
  state.startFailure = `The agents view could not start.\n${error instanceof Error ? error.message : error}`;
  redraw.all();
  reportError(error);
}

function followVisibility(fitDividers: () => void): void {
  let wasShown = viewIsShown();
  new MutationObserver(() => {
    if (viewIsShown() === wasShown) return;
    wasShown = !wasShown;
    // A hidden view measures nothing, so what depends on a size is done again.
    if (wasShown) fitDividers();
    redraw.all();
    redraw.now();
    focusComposer();
  }).observe(document.body, { attributeFilter: ["class"] });
  window.addEventListener("focus", () => {
    reportVisibleChats();
    // The person may come from a terminal, with another branch checked out.
    redraw.lists();
  });
  window.addEventListener("blur", () => window.zpAgent.setVisibleChat(""));
}
