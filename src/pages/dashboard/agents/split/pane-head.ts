/** The line that names a pane's chat while several are on screen, and how a pane gets the focus. */

import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { here } from "../../../shared/platform-words.ts";
import { agentLocation, findChat } from "../model/chats/listed-chats.ts";
import { closePane, focusPane } from "../model/chats/pane-focus.ts";
import { isSplit, type Pane } from "../model/panes.ts";
import type { PanePart } from "../model/view-part.ts";
import { isAnswering } from "../model/work/send-state.ts";

export const paneHead: PanePart = {
  slot: "head",
  build: () => [
    h(
      "div",
      { class: "agent-pane-head" },
      h("span", { id: "agentPaneDot", class: "t-dot agent-pane-dot" }),
      h("span", { id: "agentPaneTitle", class: "agent-pane-title" }),
      h("span", { id: "agentPanePlace", class: "agent-pane-place" }),
      h(
        "button",
        {
          id: "agentPaneClose",
          type: "button",
          class: "t-icon-btn t-icon-btn--sm agent-pane-close",
          "aria-label": "Close pane",
          "data-tip": here("Close pane (⌘W)"),
        },
        iconElement("x", 14),
      ),
    ),
  ],
  bind: bindPane,
  follows: ["lists"],
  draw: paintPaneHead,
};

function bindPane(pane: Pane): void {
  const close = pane.part("agentPaneClose");
  close.addEventListener("click", () => closePane(pane));
  // Before the pane's own controls hear anything, since they act on the focused pane.
  for (const type of ["pointerdown", "focusin", "drop"])
    pane.root.addEventListener(
      type,
      (event) => {
        const carriesChat = event instanceof DragEvent && !event.dataTransfer?.types.includes("Files");
        if (!carriesChat && !close.contains(event.target as Node)) focusPane(pane);
      },
      { capture: true },
    );
}

function paintPaneHead(pane: Pane): void {
  const chat = findChat(pane.chatId);
  const name = chat ? shownName(chat) : pane.chatId ? "Opening chat" : "No chat";
  const working = isAnswering(pane.chatId);
  const spoken = [name, working && "working", pane.isFocused && "focused"].filter(Boolean).join(", ");
  pane.root.classList.toggle("is-focused", pane.isFocused);
  pane.root.ariaLabel = isSplit() ? spoken : "Chat";
  pane.part("agentChatScroll").ariaLabel = isSplit() ? `Conversation of ${name}` : "Conversation";
  setText(pane.part("agentPaneTitle"), name);
  setText(pane.part("agentPanePlace"), chat ? agentLocation(chat) : "");
  pane.part("agentPaneTitle").title = name;
  const dot = pane.part("agentPaneDot");
  // On the pane itself, the class would have the whole conversation styled anew.
  dot.classList.toggle("is-working", working);
  dot.title = working ? "Working" : "";
}
