import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { clockTime } from "../../../../shared/formats.ts";
import { runLine } from "../../../schedules/run-line.ts";
import { TURN_ID_PREFIX } from "../../model/frame.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { bubbleOrEditor, startMessageEdit } from "../replies/message-edit.ts";
import { attachmentTile } from "./attachment-tile.ts";
import { questionText } from "./long-question.ts";
import { userMessageButtons } from "./message-buttons.ts";

const JOINED_TIP =
  "Sent while the agent worked. It read this at that point and carried on with it, without stopping.";

/** The user's own words, always as plain text. */
export function userRow(message: UserMessage, chat: OpenedChat): HTMLElement {
  const { id, text, attachments = [] } = message;
  const bubble = h(
    "div",
    { class: "agent-msg-user" },
    attachments.length > 0 &&
      h("div", { class: "agent-tiles" }, ...attachments.map((file) => attachmentTile(file))),
    ...(text ? questionText(text, `${chat.id}:${id}`) : []),
  );
  const opensEditor = ({ target }: Event) =>
    !message.joined && !chat.isForeign && !(target as Element).closest("button, .agent-tiles");
  bubble.addEventListener("dblclick", (event) => {
    if (opensEditor(event)) startMessageEdit(message, chat.id, bubble);
  });
  // The second press would select a word, and "Copy on select" would copy it. While the agent works, no editor opens.
  bubble.addEventListener("mousedown", (event) => {
    if (event.detail === 2 && opensEditor(event) && !isAnswering(chat.id)) event.preventDefault();
  });
  return h(
    "div",
    { class: "agent-msg-user-row", id: TURN_ID_PREFIX + id },
    message.origin === "schedule" && runLine(message),
    bubbleOrEditor(bubble, message, chat.id),
    message.joined && remark("steer", "Added while working", JOINED_TIP),
    message.notesSent && remark("note", "Your notes went with this message"),
    h(
      "div",
      { class: "agent-msg-actions" },
      h("time", {}, message.at > 0 ? clockTime(message.at) : ""),
      ...userMessageButtons(message, chat),
    ),
  );
}

/** What the app said in the user's place when a job or a helper ended. */
export function reportLine({ id, text }: UserMessage): HTMLElement {
  return h("div", { class: "agent-msg-report", id: TURN_ID_PREFIX + id }, text);
}

function remark(icon: IconName, words: string, tip?: string): HTMLElement {
  return h("div", { class: "agent-msg-remark", "data-tip": tip }, iconElement(icon, 12), words);
}
