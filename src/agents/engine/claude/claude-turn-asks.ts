import { type ClaudeReply, claudeReply, fromClaude } from "../../../rules/approvals/approval-claude.ts";
import { type Fields, fieldsOf } from "../../../rules/loose-json.ts";
import type { WarmEntry } from "../processes/warm-entry.ts";
import type { Turn } from "../turn.ts";
import { NOBODY_TO_ASK } from "./claude-protocol.ts";

const NOT_ASKING: ClaudeReply = { behavior: "deny", message: "Tamsel is not set to ask the user." };

/** Claude's requests to use a tool. It waits for each answer for ever, so every one gets one; only the user says yes. */
export class ClaudeAsks {
  readonly #turn: Turn;
  readonly #entry: WarmEntry;
  /** By Claude's id of the request. */
  readonly #open = new Map<unknown, { record: Fields; approvalId: string }>();

  constructor(turn: Turn, entry: WarmEntry) {
    this.#turn = turn;
    this.#entry = entry;
  }

  ask(record: Fields): void {
    const { approvals, stopped, setup } = this.#turn;
    const { approval, maskSecrets } = setup.settings;
    const request = fieldsOf(record.request);
    if (stopped || !approval) {
      this.#entry.respond(record, stopped ? claudeReply(request, "cancel") : NOT_ASKING);
      return;
    }
    const open = { record, approvalId: "" };
    // Entered first, because a listener may answer before the card's id is known here.
    this.#open.set(record.request_id, open);
    const card = { ...fromClaude(fieldsOf(maskSecrets(request))), cli: setup.choice.cli };
    open.approvalId = approvals.openApproval(card, (decision, message) => {
      this.#open.delete(record.request_id);
      this.#entry.respond(record, claudeReply(request, decision, message));
      return decision;
    });
  }

  /** Claude took its request back. */
  withdraw(requestId: unknown): void {
    const open = this.#open.get(requestId);
    this.#open.delete(requestId);
    if (open) this.#turn.approvals.withdrawApproval(open.approvalId);
  }

  /** The turn is over, and a background agent that asked goes on without it. */
  refuseAll(): void {
    for (const [requestId, { record }] of this.#open) {
      this.#entry.respond(record, NOBODY_TO_ASK);
      this.withdraw(requestId);
    }
  }
}
