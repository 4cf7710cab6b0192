import type { ApprovalRequest } from "../agent-events.ts";
import type { AllowedForChat, StandingRule } from "./allowed-for-chat.ts";
import type { Turn } from "./turn.ts";
import type { Respond } from "./turn-approvals.ts";

/** One request of a CLI to act. */
export interface Ask {
  card(): Omit<ApprovalRequest, "requestId" | "cli">;
  /** What a yes for the whole chat covers, or null. Without it the CLI keeps to such a yes by itself. */
  rule?: StandingRule | null;
  respond: Respond;
  /** Says no in the user's place. */
  refuse(): void;
}

/** A turn's open cards, by the CLI's id of each request. A CLI waits for ever, so every request gets one answer. */
export class TurnAsks {
  readonly allowed: AllowedForChat;
  readonly #turn: Turn;
  readonly #open = new Map<unknown, Ask & { approvalId: string }>();

  constructor(turn: Turn) {
    this.#turn = turn;
    this.allowed = turn.setup.services.allowed.of(turn.setup);
  }

  get any(): boolean {
    return this.#open.size > 0;
  }

  has(id: unknown): boolean {
    return this.#open.has(id);
  }

  ask(id: unknown, ask: Ask): void {
    const { approvals, stopped, setup } = this.#turn;
    const { rule } = ask;
    if (stopped || (rule && this.allowed.has(rule))) {
      ask.respond(stopped ? "cancel" : "allow", "");
      return;
    }
    const open = { ...ask, approvalId: "" };
    // Entered first, because a listener may answer before the card's id is known here.
    this.#open.set(id, open);
    const standing = rule !== undefined && this.allowed.cardFields(rule);
    const card = { ...ask.card(), ...standing, cli: setup.choice.cli };
    open.approvalId = approvals.openApproval(card, (decision, message) => {
      this.#open.delete(id);
      const sent = ask.respond(decision, message);
      if (rule && sent === "session") this.allowed.add(rule);
      return sent;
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
