/** The agent's requests that wait for the user, and the answer to one. */

import type { ApprovalRow, ChatMessage } from "../../../../../common/contract/records/chat-message.ts";
import type { ApprovalAnswer } from "../../../../../common/contract/turns.ts";
import { readFirst } from "../../../../shared/read-first.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import { announce } from "../../model/view-events.ts";
import { runningPhase, workOf } from "../../model/work/chat-work.ts";

/** What the user has done so far on an approval card. */
export interface ApprovalDraft {
  /** An answer is on its way to the main process. */
  sending: boolean;
  /** The form for the reason is open. */
  denying: boolean;
  reason: string;
  /** The options chosen for each question, in the order they were chosen. */
  answers: Map<string, string[]>;
}

const approvals = ownState(() => ({
  /** What the user has begun to answer, by the id of the request. */
  drafts: new Map<string, ApprovalDraft>(),
  /** The commands whose end the user has seen. */
  read: new Set<string>(),
}));

/** Where a card shows what would run, or be written. It scrolls. */
export const TEXT = ".agent-approval-detail > pre";

/**
 * Enables the `allowing` buttons of a command only once the user has seen its end, since nobody can take a
 * command back. Returns a button that scrolls on in it. `card` must have its text already.
 */
export function allowOnceRead(
  card: HTMLElement,
  { requestId, kind }: ApprovalRow,
  allowing: readonly HTMLButtonElement[],
): HTMLButtonElement | null {
  const text = kind === "command" ? card.querySelector<HTMLElement>(TEXT) : null;
  return text && readFirst(text, allowing, { read: approvals.read, key: requestId });
}

/**
 * Looks only at the running turn, since a request that a crashed turn has left can't be answered any more. While the
 * next turn is only being started, that one is still the newest in the chat.
 */
export function waitingApprovals(chat: { id: string; messages: ChatMessage[] } | null): ApprovalRow[] {
  if (!chat || ["resting", "starting"].includes(runningPhase(workOf(chat.id)).is)) return [];
  const start = chat.messages.findLastIndex(
    (row) => row.kind === "meta" || (row.role === "user" && !row.joined),
  );
  return chat.messages
    .slice(start + 1)
    .flatMap((row) => (row.kind === "approval" && row.approval?.state === "waiting" ? row.approval : []));
}

export function approvalDraft({ requestId }: ApprovalRow): ApprovalDraft {
  const draft = approvals.drafts.get(requestId) ?? {
    sending: false,
    denying: false,
    reason: "",
    answers: new Map(),
  };
  approvals.drafts.set(requestId, draft);
  return draft;
}

export function isBeingAnswered({ requestId }: ApprovalRow): boolean {
  return approvals.drafts.get(requestId)?.sending === true;
}

/**
 * Returns whether the main process took the answer. If not, the user is told, and the card keeps their input.
 */
export async function answerApproval(
  chat: { id: string },
  request: ApprovalRow,
  decision: ApprovalAnswer["decision"],
  message = "",
): Promise<boolean> {
  const draft = approvalDraft(request);
  if (draft.sending) return false;
  draft.sending = true;
  redraw.chatLive(chat.id);

  const { requestId } = request;
  const answer = await window.zpAgent
    .chatApproval({ chatId: chat.id, requestId, decision, message })
    .catch(() => ({ ok: false, error: "Tamsel could not send your answer. Try again." }) as const);
  if (answer.ok) {
    approvals.drafts.delete(requestId);
    announce({ kind: "request-answered", chatId: chat.id });
    return true;
  }
  draft.sending = false;
  redraw.chatLive(chat.id);
  flashNote(answer.error || "Tamsel could not send your answer.", "error");
  return false;
}
