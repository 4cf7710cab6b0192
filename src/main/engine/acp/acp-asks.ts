import { acpDecisionSent, acpReply, fromAcp } from "../../../common/rules/approvals/approval-acp.ts";
import { questionsFit } from "../../../common/rules/approvals/approval-card.ts";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { standingRule } from "../turn/standing-rule.ts";
import type { Turn } from "../turn/turn.ts";
import { TurnAsks } from "../turn/turn-asks.ts";
import { type AcpAccess, type AcpServer, PERMISSION_REQUEST } from "./acp-server.ts";
import { CANCELLED, cursorCard, interactionReply, isCursorRequest, skipped } from "./cursor-requests.ts";

const TOO_MANY_QUESTIONS = "Tamsel cannot show this many questions or options at once. Ask fewer at a time.";

/** The requests of one turn. The CLI waits for each answer for ever, so every one gets one. */
export class AcpAsks {
  /** The last request that was turned down. `goneOn`: the CLI has said or begun something since. */
  refusal?: { by: "user" | "app"; goneOn?: true };
  readonly #turn: Turn;
  readonly #server: AcpServer;
  readonly #showsCards: boolean;
  /** By the request itself, so that a CLI which uses an id twice still gets both answers. */
  readonly #cards: TurnAsks;

  constructor(turn: Turn, server: AcpServer, { planning, level }: AcpAccess) {
    this.#turn = turn;
    this.#server = server;
    this.#cards = new TurnAsks(turn);
    // It may ask in a turn that it began by itself, after the chat's level has changed.
    this.#showsCards = !planning && !server.access.full && Boolean(level || server.access.level);
  }

  /** False for a request that is left to the process's own answer. */
  ask(request: Fields): boolean {
    if (request.method !== PERMISSION_REQUEST && !isCursorRequest(request)) return false;
    if (this.#turn.stopped) {
      this.#server.respond(request, CANCELLED);
      return true;
    }
    return isCursorRequest(request) ? this.#askForCursor(request) : this.#askPermission(request);
  }

  /** The turn is over, and whoever asked goes on without it. */
  cancelAll(): void {
    this.#cards.refuseAll();
  }

  #askPermission(request: Fields): boolean {
    const { choice, settings, services } = this.#turn.setup;
    const params = fieldsOf(request.params);
    if (!this.#showsCards) {
      if (!this.#server.access.full) this.#noteRefusal(params, "app");
      return false;
    }
    this.#cards.ask(request, {
      card: () => fromAcp(fieldsOf(settings.maskSecrets(params)), choice.cli),
      rule: standingRule(fromAcp(params, choice.cli), settings.cwd, services.shell.home),
      respond: (decision) => {
        const sent = acpDecisionSent(params, decision);
        if (sent === "deny" || sent === "cancel") this.#noteRefusal(params, "user");
        this.#server.respond(request, acpReply(params, decision));
        return sent;
      },
      refuse: () => this.#server.respond(request, CANCELLED),
    });
    return true;
  }

  #askForCursor(request: Fields): boolean {
    const { lean, readOnly, noTools, maskSecrets } = this.#turn.setup.settings;
    const params = fieldsOf(request.params);
    if (lean || readOnly || noTools) return false;
    if (!questionsFit(params.questions)) {
      this.#server.respond(request, skipped(TOO_MANY_QUESTIONS));
      return true;
    }
    this.#cards.ask(request, {
      card: () => cursorCard(request.method, fieldsOf(maskSecrets(params))),
      respond: (decision, answer) => {
        const reply = interactionReply(request, decision, answer);
        this.#server.respond(request, reply);
        return ["answered", "accepted"].includes(reply.outcome.outcome) ? "allow" : "deny";
      },
      refuse: () => this.#server.respond(request, CANCELLED),
    });
    return true;
  }

  #noteRefusal({ toolCall }: Fields, by: "user" | "app"): void {
    this.refusal = { by };
    this.#turn.emit({ kind: "tool-refused", toolUseId: textOf(fieldsOf(toolCall).toolCallId) });
  }
}
