/** What a list knows of a chat. It holds the model settings too, so the composer needn't wait for the conversation. */
import type { ChatIndexRow, ChatRecord } from "../../../common/contract/records/chat.ts";
import { normalizeLevel } from "../../../common/rules/approvals/agent-approvals.ts";
import { savedCategory } from "../../../common/rules/chats/agent-chat-category.ts";
import { firstSpokenLine, trailingQuestion } from "../../../common/rules/chats/answer-lines.ts";
import { CUT_OFF, cutOffPart } from "../../../common/rules/chats/going-on.ts";
import { turnInOrder } from "../../../common/rules/chats/turn-order.ts";
import { isReport, opensTurn, turnsOf } from "../../../common/rules/chats/turns.ts";
import { numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { DEFAULT_MODE, resolveModeId } from "../../clis/modes/index.ts";

type LastTurnFacts = Pick<ChatIndexRow, "lastRole" | "lastKind" | "lastAt" | "question" | "lastLine">;

export function summarise(chat: ChatRecord): ChatIndexRow {
  return {
    id: chat.id,
    title: chat.title,
    agentName: chat.agentName,
    coderChoiceId: chat.coderChoiceId,
    reviewerChoiceId: chat.reviewerChoiceId,
    coderAuto: chat.coderAuto,
    reviewerAuto: chat.reviewerAuto,
    effort: chat.effort,
    reviewerEffort: chat.reviewerEffort,
    fast: chat.fast,
    reviewerFast: chat.reviewerFast,
    ultrafast: chat.ultrafast,
    reviewerUltrafast: chat.reviewerUltrafast,
    mode: resolveModeId(chat.mode) || DEFAULT_MODE,
    approvalLevel: normalizeLevel(chat.approvalLevel),
    accountId: chat.accountId,
    worktreeId: chat.worktreeId,
    workspaceId: chat.workspaceId,
    cwd: chat.cwd,
    branchSlug: chat.branchSlug,
    createdAt: chat.createdAt,
    updatedAt: chat.updatedAt,
    contextTokens: chat.contextTokens,
    contextWindow: chat.contextWindow,
    messageCount: chat.messages.length,
    contextChatIds: chat.contextChatIds,
    bookmarked: chat.bookmarked,
    pinned: chat.pinned,
    scheduleId: chat.scheduleId ?? "",
    hasNotes: textOf(chat.notes).trim() !== "",
    category: savedCategory(chat.category),
    ...lastTurnFacts(chat),
    unfinishedAt: unfinishedAt(chat),
    readAt: numberOf(chat.readAt),
    totals: chat.totals,
    changes: changedLines(chat),
  };
}

/**
 * The row of a chat in which nothing runs. A turn that was cut off by the end of the app counts as failed,
 * whatever its last words say.
 */
export function restingRow(row: ChatIndexRow): ChatIndexRow {
  const { unfinishedAt } = row;
  if (!unfinishedAt) return row;
  return {
    ...row,
    lastRole: "assistant",
    lastKind: "error",
    lastAt: unfinishedAt,
    question: "",
    lastLine: CUT_OFF,
  };
}

/** Tool calls and the like are steps, not outcomes: a chat's dot must not flicker with each of them. */
function lastTurnFacts({ messages }: ChatRecord): LastTurnFacts {
  const asked = messages.findLastIndex(({ role, kind }) => role === "user" && kind === "text");
  // Words that an error cut off are saved behind the error, so the turn is put in order first.
  const last =
    turnInOrder(messages.slice(asked + 1)).findLast(
      (row) => row.kind === "text" || (row.kind === "error" && !row.resolved),
    ) ?? messages[asked];
  if (!last) return { lastRole: "", lastKind: "", lastAt: 0, question: "", lastLine: "" };
  const agentSaid = last.role === "user" ? "" : last.text;
  return {
    lastRole: last.role,
    lastKind: last.kind === "error" ? "error" : "text",
    lastAt: numberOf(last.at),
    question: last.kind === "text" ? trailingQuestion(agentSaid) : "",
    lastLine: firstSpokenLine(agentSaid),
  };
}

function unfinishedAt({ messages }: ChatRecord): number {
  const asked = messages.findLastIndex((row) => opensTurn(row) && !isReport(row));
  const newest = turnsOf(messages.slice(Math.max(0, asked))).at(-1);
  return newest && cutOffPart(newest) ? numberOf(messages.at(-1)?.at) : 0;
}

function changedLines({ messages }: ChatRecord): ChatIndexRow["changes"] {
  const sum = { added: 0, removed: 0 };
  for (const message of messages) {
    if (message.kind !== "meta" || !message.changes) continue;
    sum.added += numberOf(message.changes.added);
    sum.removed += numberOf(message.changes.removed);
  }
  return sum;
}
