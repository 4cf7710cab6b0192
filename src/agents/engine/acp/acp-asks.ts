import { acpDecisionSent, acpReply, fromAcp } from "../../../rules/approvals/approval-acp.ts";
import { type Decision, questionsFit } from "../../../rules/approvals/approval-card.ts";
import { type Fields, fieldsOf, textOf } from "../../../rules/loose-json.ts";
import type { ApprovalRequest } from "../agent-events.ts";
import type { Turn } from "../turn.ts";
import type { AcpAccess } from "./acp-clis.ts";
import { type AcpServer, PERMISSION_REQUEST } from "./acp-server.ts";
import { CANCELLED, cursorCard, interactionReply, isCursorRequest, skipped } from "./cursor-requests.ts";

const TOO_MANY_QUESTIONS = "Tamsel cannot show this many questions or options at once. Ask fewer at a time.";

/** The requests of one turn. The CLI waits for each answer for ever, so every one gets one. */
export class AcpAsks {
  /** Who turned the last request down, for as long as the CLI has done nothing further. */
  refusedBy?: "user" | "app";
  readonly #turn: Turn;
  readonly #server: AcpServer;
  readonly #showsCards: boolean;
  readonly #open = new Set<Fields>();

  constructor(turn: Turn, server: AcpServer, { planning, level }: AcpAccess) {
    this.#turn = turn;
    this.#server = server;
    this.#showsCards =
      !planning && !server.grantsUnasked && Boolean(level || server.access.level || server.access.full);
  }

  /** False for a request that is left to the process's own answer. */
  ask(request: Fields): boolean {
    if (request.method !== PERMISSION_REQUEST && !isCursorRequest(request)) return false;
    if (this.#turn.stopped) this.#server.respond(request, CANCELLED);
    else return isCursorRequest(request) ? this.#askForCursor(request) : this.#askPermission(request);
    return true;
  }

  /** The turn is over, and whoever asked goes on without it. */
  cancelAll(): void {
    for (const request of this.#open) this.#server.respond(request, CANCELLED);
    this.#open.clear();
  }

  #askPermission(request: Fields): boolean {
    const { choice, settings } = this.#turn.setup;
    const params = fieldsOf(request.params);
    if (!this.#showsCards) {
      if (!this.#server.grantsUnasked) this.#noteRefusal(params, "app");
      return false;
    }
    const card = { ...fromAcp(fieldsOf(settings.maskSecrets(params)), choice.cli), cli: choice.cli };
    this.#show(request, card, (decision) => {
      const sent = acpDecisionSent(params, decision);
      if (sent === "deny" || sent === "cancel") this.#noteRefusal(params, "user");
      return [acpReply(params, decision), sent];
    });
    return true;
  }

  #askForCursor(request: Fields): boolean {
    const { lean, readOnly, noTools, maskSecrets } = this.#turn.setup.settings;
    const params = fieldsOf(request.params);
    if (lean || readOnly || noTools) return false;
    if (!questionsFit(params.questions)) this.#server.respond(request, skipped(TOO_MANY_QUESTIONS));
    else
      this.#show(request, cursorCard(request.method, fieldsOf(maskSecrets(params))), (decision, answer) => {
        const reply = interactionReply(request, decision, answer);
        return [reply, ["answered", "accepted"].includes(reply.outcome.outcome) ? "allow" : "deny"];
      });
    return true;
  }

  #show(
    request: Fields,
    card: Omit<ApprovalRequest, "requestId">,
    answer: (decision: Decision, message: string) => [reply: object, sent: Decision],
  ): void {
    this.#open.add(request);
    this.#turn.approvals.openApproval(card, (decision, message) => {
      // A listener may answer a card on the turn's last events, when its request has been cancelled.
      if (!this.#open.delete(request)) return "cancel";
      const [reply, sent] = answer(decision, message);
      this.#server.respond(request, reply);
      return sent;
    });
  }

  #noteRefusal({ toolCall }: Fields, by: "user" | "app"): void {
    this.refusedBy = by;
    this.#turn.emit({ kind: "tool-refused", toolUseId: textOf(fieldsOf(toolCall).toolCallId) });
  }
}
