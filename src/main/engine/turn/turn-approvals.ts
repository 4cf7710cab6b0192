import type { Decision } from "../../../common/rules/approvals/approval-card.ts";
import type { Clock } from "../../base/clock.ts";
import type { AgentEvent, ApprovalOutcome, ApprovalRequest } from "../agent-events.ts";

/** Sends the CLI its reply, and returns what was sent: not every CLI offers what the user chose. */
export type Respond = (decision: Decision, message: string) => Decision;

const NOT_OFFERED_NOTE = "The agent offered no way to allow this, so it was denied.";

/** The requests of one agent that wait for the user. Each is closed exactly once. */
export class TurnApprovals {
  readonly #clock: Clock;
  readonly #emit: (event: AgentEvent) => void;
  readonly #open = new Map<string, Respond>();
  #opened = 0;

  constructor(clock: Clock, emit: (event: AgentEvent) => void) {
    this.#clock = clock;
    this.#emit = emit;
  }

  /** Returns the request's id. */
  openApproval(card: Omit<ApprovalRequest, "requestId">, respond: Respond): string {
    const requestId = `ap-${this.#clock.now().toString(36)}-${++this.#opened}`;
    this.#open.set(requestId, respond);
    this.#emit({ kind: "approval", approval: { ...card, requestId } });
    return requestId;
  }

  /** The decision comes from a page, so it is checked. */
  answerApproval(requestId: string, decision: string, reason: string): boolean {
    if (decision !== "allow" && decision !== "session" && decision !== "deny") return false;
    const respond = this.#take(requestId);
    if (!respond) return false;
    const message = reason.trim();
    const sent = respond(decision, message);
    const outcome = sent === "cancel" ? "deny" : sent;
    if (outcome === "deny" && decision !== "deny") this.#emit({ kind: "note", text: NOT_OFFERED_NOTE });
    this.#emit({ kind: "approval-closed", requestId, outcome, message });
    return true;
  }

  /** The CLI took the request back, or settled it itself. */
  withdrawApproval(requestId: string): void {
    if (this.#take(requestId)) this.#closed(requestId, "ended");
  }

  /** Closes all open requests. After Stop the CLI is told too, so that its waiting call gets an answer. */
  closeApprovals(outcome: "stopped" | "ended"): void {
    for (const [requestId, respond] of this.#open) {
      this.#open.delete(requestId);
      if (outcome === "stopped") respond("cancel", "");
      this.#closed(requestId, outcome);
    }
  }

  #take(requestId: string): Respond | undefined {
    const respond = this.#open.get(requestId);
    this.#open.delete(requestId);
    return respond;
  }

  #closed(requestId: string, outcome: ApprovalOutcome): void {
    this.#emit({ kind: "approval-closed", requestId, outcome, message: "" });
  }
}
