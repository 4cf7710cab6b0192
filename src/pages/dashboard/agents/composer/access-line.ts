/**
 * A line over the message box that says what an agent may do. It shows only before the user's very first
 * message, since they know it later. As it is over the box, the box keeps its place when the line goes.
 */
import "./notices.css";
import { h } from "../../../design/elements.ts";
import { chatRecordOf } from "../model/chats/selection.ts";
import { awaitsFirstMessage, welcomePending } from "../model/chats/welcome-state.ts";
import { currentApprovalLevel } from "../model/settings/composer-settings.ts";
import { currentMode } from "../model/settings/output-mode.ts";
import type { PanePart } from "../model/view-part.ts";
import { openApprovalMenu } from "./mode-controls.ts";

export const accessLine: PanePart = {
  slot: "foot",
  build: () => [
    h(
      "div",
      { id: "agentAccessLine", class: "agent-access-line", hidden: true },
      h("span", {}, "Agents have full access: they change files and run commands without asking."),
      h(
        "button",
        {
          type: "button",
          class: "t-btn t-btn--plain t-btn--sm",
          "aria-haspopup": "menu",
          click: openApprovalMenu,
        },
        "Change",
      ),
    ),
  ],
  follows: ["composer"],
  draw(pane) {
    const chat = chatRecordOf(pane.chatId);
    const isFirst = welcomePending() && (pane.chatId !== null || awaitsFirstMessage(pane));
    const isFull = currentApprovalLevel(chat) === "full" && currentMode(chat) !== "planner";
    pane.part("agentAccessLine").hidden = !(isFirst && isFull);
  },
};
