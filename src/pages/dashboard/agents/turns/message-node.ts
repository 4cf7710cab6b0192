import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import type { ChatMessage, UserMessage } from "../../../../common/contract/records/chat-message.ts";
import { isReport } from "../../../../common/rules/chats/turns.ts";
import { h } from "../../../design/elements.ts";
import { scheduleCard } from "../../schedules/run-line.ts";
import { REPLY_ARRIVAL, type ShownMessage, STREAM_FADE } from "../model/work/live-turn.ts";
import { isBeingAnswered, waitingApprovals } from "./approval/approval-answer.ts";
import { approvalNode } from "./approval/approval-node.ts";
import { replyRiseIn } from "./entrances.ts";
import { renderMarkdown } from "./markdown/blocks.ts";
import { planCard } from "./plans/plan-card.ts";
import { canRunAgain } from "./review/ended-review.ts";
import { reviewRow } from "./review/review-card.ts";
import { closingLine } from "./rows/closing-line.ts";
import { contextCard } from "./rows/context-card.ts";
import { errorRow, errorRowSources } from "./rows/error-row.ts";
import { helperRow } from "./rows/helper-row.ts";
import { thinkingRow } from "./rows/thinking-row.ts";
import { toolRow } from "./rows/tool-row.ts";
import { reportLine, userRow } from "./rows/user-row.ts";
import { fadeSavedWords } from "./stream-fade.ts";

type AgentMessage = Exclude<ChatMessage, UserMessage>;

interface MessageKind<Message> {
  draw(message: Message, chat: OpenedChat): HTMLElement;
  /** What the row's look depends on beside its message. The row is drawn anew when one of these values changes. */
  dependsOn?(message: Message, chat: OpenedChat): unknown[];
}

/** A kind that the contract gains does not compile until it has its row here. */
const MESSAGE_KINDS: { [Kind in AgentMessage["kind"]]: MessageKind<Extract<AgentMessage, { kind: Kind }>> } =
  {
    text: { draw: answerNode },
    thinking: { draw: (message, chat) => thinkingRow(message, chat.id) },
    tool: { draw: toolRow },
    agent: { draw: helperRow },
    approval: {
      draw: approvalNode,
      // A card can be answered only while its turn runs, and only once.
      dependsOn: ({ approval }, chat) => [
        waitingApprovals(chat).includes(approval),
        isBeingAnswered(approval),
      ],
    },
    error: { draw: errorRow, dependsOn: errorRowSources },
    meta: { draw: closingLine },
    context: { draw: contextCard },
    plan: { draw: (message, chat) => planCard({ message, tools: new Set() }, chat) },
    review: {
      draw: reviewRow,
      dependsOn: (message, chat) => [canRunAgain(message, chat)],
    },
    schedule: { draw: scheduleCard },
    note: { draw: ({ text }) => h("div", { class: "agent-msg-report" }, text) },
    // It has no look of its own.
    compact: { draw: answerNode },
  };

/** A fresh element for one saved message. */
export function messageNode(message: ShownMessage, chat: OpenedChat): HTMLElement {
  if (message.role === "user") return isReport(message) ? reportLine(message) : userRow(message, chat);
  return kindOf(message).draw(message, chat);
}

export function lookDependsOn(message: ChatMessage, chat: OpenedChat): unknown[] {
  return message.role === "user" ? [] : (kindOf(message).dependsOn?.(message, chat) ?? []);
}

/** A chat's file may come from a later release, with kinds that this one draws as the agent's text. */
function kindOf({ kind }: AgentMessage): MessageKind<AgentMessage> {
  return MESSAGE_KINDS[Object.hasOwn(MESSAGE_KINDS, kind) ? kind : "text"];
}

function answerNode(message: ShownMessage, chat: OpenedChat): HTMLElement {
  const block = h("div", { class: "agent-msg-text" }, renderMarkdown(message.text, chat.cwd));
  fadeSavedWords(block, message[STREAM_FADE]);
  replyRiseIn(block, message[REPLY_ARRIVAL]);
  return block;
}
