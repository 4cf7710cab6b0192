/*
 * Draws an approval request as a single box that holds the request's title as its text.
 */
import type { OpenedChat } from "../../../contract/records/chat.ts";
import type { ApprovalMessage } from "../../../contract/records/chat-message.ts";
import { h } from "../../../design/elements.ts";

export function approvalNode({ approval }: ApprovalMessage, _chat: OpenedChat): HTMLElement {
  return h("div", { class: "agent-approval" }, approval.title);
}
