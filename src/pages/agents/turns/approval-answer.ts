/** The agent's requests that wait for the person, and the answer to one. */
import type { ApprovalRow, ChatMessage } from "../../../contract/records/chat-message.ts";
import type { ApprovalAnswer } from "../../../contract/zp-agent-chats.ts";
import { isAnswering } from "../composer/send-state.ts";
import { flashNote } from "../shell/notes.ts";

/** Only of the turn that runs now: a row that a crashed turn left waiting can't be answered any more. */
export function waitingApprovals(chat: { id: string; messages: ChatMessage[] } | null): ApprovalRow[] {
  if (!chat || !isAnswering(chat.id)) return [];
  const start = chat.messages.findLastIndex(
    (row) => row.kind === "meta" || (row.role === "user" && !row.joined),
  );
  return chat.messages
    .slice(start + 1)
    .flatMap((row) => (row.kind === "approval" && row.approval.state === "waiting" ? row.approval : []));
}

/** Answers whether the main process took it. A failure is told. */
export async function answerApproval(
  chat: { id: string },
  { requestId }: ApprovalRow,
  decision: ApprovalAnswer["decision"],
  message = "",
): Promise<boolean> {
  const answer = await window.zpAgent
    .chatApproval({ chatId: chat.id, requestId, decision, message })
    .catch(() => ({ ok: false, error: "Tamsel could not send your answer. Try again." }) as const);
  if (!answer.ok) flashNote(answer.error || "Tamsel could not send your answer.", "error");
  return answer.ok;
}
