/** The left bar as a whole. Its dividers and the minimising of its Agents section are bound by the view's shell. */

import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { switches } from "../../shared/switches.ts";
import { viewHasStarted } from "../model/chats/chat-list.ts";
import { element, viewIsShown } from "../model/frame.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";
import { buildAgentsSection, renderSessions } from "./agents-list.ts";
import { refitWithTheFace } from "./fit-names.ts";
import { defaultAgent, startDefaultAgent } from "./new-agent.ts";
import { buildProjectsSection, renderSpaces } from "./projects-list.ts";

/** The rows say how many minutes ago a chat spoke. */
const CLOCK_TICK_MS = 30_000;

/**
 * Makes the elements once, with both lists still unfilled. `renderSidebar` later looks some of
 * them up by id, so the ids here have to stay in step with it, and this tree must be in place
 * before the first drawing.
 */
export function buildSidebar(): HTMLElement {
  return h(
    "nav",
    { class: "agent-nav-pane", "aria-label": "Projects and agents" },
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
          click: startDefaultAgent,
        },
        h("span", { class: "agent-place-mark" }, iconElement("compose")),
        "New agent",
      ),
    ),
    buildProjectsSection(),
    h("div", {
      id: "agentPaneRule",
      role: "separator",
      tabindex: 0,
      "aria-orientation": "horizontal",
      "aria-label": "Resize the projects list",
      "data-tip": "Drag to resize. Double-click to reset.",
    }),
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

/**
 * The timer is never cleared, so this is meant to run once: each further call would add another
 * redraw every 30 seconds. While the view is hidden a tick draws nothing.
 */
export function bindSidebar(): void {
  refitWithTheFace();
  setInterval(() => viewIsShown() && redraw.lists(), CLOCK_TICK_MS);
}

export function renderSidebar(): void {
  const newAgent = element("agentNewAgentBtn")!;
  // Hides the whole row around the button, so that no empty strip is left above the projects.
  newAgent.parentElement!.hidden = !switches.agentNewButton;
  // Not `disabled`, which would drop the keyboard's focus.
  newAgent.ariaDisabled = String(defaultAgent.starting);

  // Projects are drawn as soon as one is known, even before the view has started. With none yet,
  // drawing would replace the placeholders with "no projects" too early, so that waits for the
  // start, as the chats do.
  if (viewHasStarted() || state.spaces.length > 0) renderSpaces();
  if (viewHasStarted()) renderSessions();
}
