/*
 * Builds the fixed frame of a conversation pane and connects its events. The message list starts
 * empty, and the empty state and jump button start hidden, until drawing and scrolling fill or
 * show them.
 */
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { buildComposer } from "../composer/composer-elements.ts";
import type { Pane } from "../model/panes.ts";
import { markWelcomePick } from "./empty/welcome.ts";
import { bindChatFollow } from "./scrolling/scroll-follow.ts";

/** A conversation with its composer at its foot. */
export function buildChatPane(): HTMLElement {
  // The button holds only an icon, so these words serve as both its accessible name and its tip.
  const jump = "Jump to latest";
  const stage = h(
    "div",
    { id: "agentChatStage", class: "agent-chat-stage" },
    h(
      "div",
      {
        id: "agentChatScroll",
        class: "agent-chat-scroll",
        role: "region",
        "aria-label": "Conversation",
        tabindex: 0,
      },
      h("div", { id: "agentChatMessages", class: "agent-chat-messages" }),
    ),
    h("div", { id: "agentEmptyState", class: "agent-empty-state", "aria-live": "polite", hidden: true }),
    h(
      "button",
      {
        id: "agentJumpLatest",
        class: "agent-jump-latest",
        type: "button",
        "aria-label": jump,
        "data-tip": jump,
        hidden: true,
      },
      iconElement("arrow-up"),
    ),
  );
  // The composer stands beside the stage, outside the scroller, so it doesn't scroll away with the
  // messages.
  return h("section", { class: "agent-pane" }, stage, buildComposer());
}

export function bindChatPane(owner: Pane): void {
  bindChatFollow(owner);
  // Input events bubble, so one listener on the root hears the box. The view is read at each
  // event, not when binding.
  owner.root.addEventListener("input", () => markWelcomePick(owner.view.empty));
}
