/** The cards on which an agent asks to act: written when it asks, and given their outcome in place. */

import type { ApprovalRow } from "../../../common/contract/records/chat-message.ts";
import { sanitizeRow } from "../../../common/rules/approvals/approval-card.ts";
import type { Log } from "../../base/reporting.ts";
import type { AgentEvent, EventOf } from "../../engine/index.ts";
import type { TurnHooks, TurnParticipant } from "../participant.ts";
import type { Turn } from "../turn.ts";

export function approvalRows({ log }: { log: Log }): TurnParticipant {
  return { name: "approval-rows", begin: (turn) => new ApprovalRows(turn, log) };
}

class ApprovalRows implements TurnHooks {
  readonly #turn: Turn;
  readonly #log: Log;
  /** The approvals that wait, by the id of their request. */
  readonly #waiting = new Map<string, { messageId: string; approval: ApprovalRow }>();

  constructor(turn: Turn, log: Log) {
    this.#turn = turn;
    this.#log = log;
  }

  onEvent(event: AgentEvent): void {
    if (event.kind === "approval") this.#open(event);
    else if (event.kind === "approval-closed") this.#close(event);
  }

  #open(event: EventOf<"approval">): void {
    const approval = sanitizeRow({ ...event.approval, state: "waiting" });
    if (!approval?.requestId) return;
    const row = this.#turn.rows.add({ role: "assistant", kind: "approval", text: "", approval });
    if (row) this.#waiting.set(approval.requestId, { messageId: row.id, approval });
    this.#note(approval, "asked");
  }

  #close({ requestId, outcome, message }: EventOf<"approval-closed">): void {
    const asked = this.#waiting.get(requestId);
    const approval = asked && sanitizeRow({ ...asked.approval, state: outcome, reason: message });
    if (!approval) return;
    this.#waiting.delete(requestId);
    this.#turn.rows.patch(asked.messageId, { approval });
    this.#note(approval, outcome);
  }

  #note({ cli, kind }: ApprovalRow, what: string): void {
    this.#log(`[approval] chat=${this.#turn.address.chatId} cli=${cli} kind=${kind} ${what}`);
  }
}
