import type { ApprovalRequest } from "../agent-events.ts";
import type { Turn } from "./turn.ts";
import type { Respond } from "./turn-approvals.ts";

/** One request of a CLI to act. */
export interface Ask {
  card: Omit<ApprovalRequest, "requestId" | "cli">;
  respond: Respond;
  /** Says no in the user's place. */
  refuse(): void;
}

/** A turn's open cards, by the CLI's id of each request. A CLI waits for ever, so every request gets one answer. */
export class TurnAsks {
  readonly #turn: Turn;
  readonly #open = new Map<unknown, Ask & { approvalId: string }>();

  constructor(turn: Turn) {
    this.#turn = turn;
  }

  get any(): boolean {
    return this.#open.size > 0;
  }

  has(id: unknown): boolean {
    return this.#open.has(id);
  }

  ask(id: unknown, ask: Ask): void {
    const { approvals, stopped, setup } = this.#turn;
    if (stopped) {
      ask.respond("cancel", "");
      return;
    }
    const open = { ...ask, approvalId: "" };
    // Entered first, because a listener may answer before the card's id is known here.
    this.#open.set(id, open);
    open.approvalId = approvals.openApproval({ ...ask.card, cli: setup.choice.cli }, (decision, message) => {
      this.#open.delete(id);
      return ask.respond(decision, message);
    });
  }

  /** The CLI took its request back, or settled it itself. */
  withdraw(id: unknown): void {
    const open = this.#open.get(id);
    this.#open.delete(id);
    if (open) this.#turn.approvals.withdrawApproval(open.approvalId);
  }

  /** The turn is over, and a background agent that asked goes on without it. */
  refuseAll(): void {
    for (const [id, { refuse }] of this.#open) {
      refuse();
      this.withdraw(id);
    }
  }
}
