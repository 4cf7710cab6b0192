import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { messageBox } from "../model/chats/message-box.ts";
import type { PanePart } from "../model/view-part.ts";
import { drawTurnsNearby, renderChat } from "./chat-drawing.ts";
import { renderEmptyState } from "./empty/empty-state.ts";
import { enterConversation } from "./enter-conversation.ts";
import { viewOf } from "./pane-view.ts";
import { paintStreaming, paintWorkingLine } from "./streaming/live-painting.ts";
import { delayPaintForKey } from "./streaming/live-streaming.ts";

export const conversation: PanePart = {
  slot: "body",
  build: (partsIn) => [buildStage(partsIn("over-chat"))],
  bind(pane) {
    messageBox(pane).addEventListener("input", () => delayPaintForKey(viewOf(pane)));
    viewOf(pane).scroller.addEventListener("scroll", () => drawTurnsNearby(pane), { passive: true });
    pane.part("agentSkipToChat").addEventListener("click", () => enterConversation(pane));
  },
  hears: {
    "turn-asked": async ({ chatId, userId }) => (await import("./show-turn.ts")).showTurn(chatId, userId),
  },
  follows: ["whole", "changed", "words", "working-line", "lists"],
  draw(pane, changed) {
    // An empty pane says whether the project has chats, and a schedule may just have begun the first one.
    if (!pane.chatId && changed.size === 0) renderEmptyState(pane);
    if (changed.has("whole") || changed.has("changed")) renderChat(pane, { live: !changed.has("whole") });
    if (changed.has("words")) paintStreaming(pane);
    if (changed.has("working-line")) paintWorkingLine(pane);
  },
};

function buildStage(over: HTMLElement[]): HTMLElement {
  const jump = "Jump to latest";
  return h(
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
    ...over,
  );
}
