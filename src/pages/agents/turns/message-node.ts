/*
 * Turns one saved message into the element that stands for it in the conversation. The role is
 * looked at first, so a message with the role of user becomes a report line or a user row whatever
 * its kind, and the rest goes by kind to a row builder. What no case names is rendered as Markdown
 * and then picks up the fade and the entrance noted on the message.
 */
import type { OpenedChat } from "../../../contract/records/chat.ts";
import { h } from "../../../design/elements.ts";
import { isReport } from "../../../rules/chats/turns.ts";
import { REPLY_ARRIVAL, type ShownMessage, STREAM_FADE } from "../model/live/live-turn.ts";
import { approvalNode } from "./approval/approval-node.ts";
import { replyRiseIn } from "./entrances.ts";
import { renderMarkdown } from "./markdown/blocks.ts";
import { closingLine } from "./rows/closing-line.ts";
import { errorRow } from "./rows/error-row.ts";
import { helperRow } from "./rows/helper-row.ts";
import { planRow } from "./rows/plan-row.ts";
import { thinkingRow } from "./rows/thinking-row.ts";
import { toolRow } from "./rows/tool-row.ts";
import { reportLine, userRow } from "./rows/user-row.ts";
import { fadeSavedWords } from "./stream-fade.ts";

/** A fresh element for one saved message. A kind that has no look of its own is drawn as the agent's text. */
export function messageNode(message: ShownMessage, chat: OpenedChat): HTMLElement {
  if (message.role === "user") return isReport(message) ? reportLine(message) : userRow(message, chat);
  switch (message.kind) {
    case "approval":
      return approvalNode(message, chat);
    case "meta":
      return closingLine(message);
    case "tool":
      return toolRow(message);
    case "thinking":
      return thinkingRow(message, chat.id);
    case "agent":
      return helperRow(message, chat.id);
    case "plan":
      return planRow(message.plan);
    case "error":
      return errorRow(message, chat);
    default:
      return answerNode(message);
  }
}

function answerNode(message: ShownMessage): HTMLElement {
  const block = h("div", { class: "agent-msg-text" }, renderMarkdown(message.text));
  // The text must be in the block before this runs, because it wraps text nodes that are already
  // there. Without a fade on the message it changes nothing.
  fadeSavedWords(block, message[STREAM_FADE]);
  replyRiseIn(block, message[REPLY_ARRIVAL]);
  return block;
}
