import { resolve } from "node:path";
import { acpDecisionSent, acpReply, fromAcp } from "../../../common/rules/approvals/approval-acp.ts";
import { questionsFit } from "../../../common/rules/approvals/approval-card.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { standingRule, toolRule } from "../turn/standing-rule.ts";
import type { Turn } from "../turn/turn.ts";
import { TurnAsks } from "../turn/turn-asks.ts";
import type { AcpCli } from "./acp-clis.ts";
import { type AcpAccess, type AcpServer, PERMISSION_REQUEST } from "./acp-server.ts";
import { CallInputs } from "./call-inputs.ts";
import { CANCELLED, cursorCard, interactionReply, isCursorRequest, skipped } from "./cursor-requests.ts";
import { namesKeptFile } from "./opencode-kept-files.ts";

const FOLDER_UNKNOWN = "OpenCode did not say in which folder this would run.";
const TOO_MANY_QUESTIONS = "Tamsel cannot show this many questions or options at once. Ask fewer at a time.";

/** The requests of one turn. The CLI waits for each answer for ever, so every one gets one. */
export class AcpAsks {
  /** The last request that was turned down. `goneOn`: the CLI has said or begun something since. */
  refusal?: { by: "user" | "app"; goneOn?: true };
  readonly #turn: Turn;
  readonly #server: AcpServer;
  readonly #showsCards: boolean;
  readonly #allowsLooks: boolean;
  /** The cards, by the request itself, so that a CLI which uses an id twice still gets both answers. */
  readonly #cards: TurnAsks;
  readonly #inputs?: CallInputs;
  /** Requests that have no card yet. */
  readonly #waiting = new Set<Fields>();
  /** By call id, the command that was allowed last. */
  readonly #allowed = new Map<unknown, unknown>();

  constructor(turn: Turn, server: AcpServer, { cli, access }: { cli: AcpCli; access: AcpAccess }) {
    const { planning, level } = access;
    this.#inputs = cli.tellsInputsApart && new CallInputs(turn.setup.services.clock);
    this.#turn = turn;
    this.#server = server;
    this.#cards = new TurnAsks(turn);
    // In a turn that the CLI began by itself, the chat may have no level any more. The process still has one.
    const asksAt = level || server.access.level;
    this.#showsCards = !planning && !server.access.full && Boolean(asksAt);
    // At "auto", the user's own settings for the CLI say what is asked about.
    this.#allowsLooks = asksAt === "ask";
  }

  /** Is told of each update of the session. */
  hear(update: Fields): void {
    const { toolCallId, status } = update;
    // A model service may use an id twice.
    if (status === "completed" || status === "failed") this.#allowed.delete(toolCallId);
    this.#inputs?.hear(update);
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

  /** Cancels all open requests when the turn is over. Agents that still work go on without a yes. */
  cancelAll(): void {
    for (const request of this.#waiting) this.#server.respond(request, CANCELLED);
    this.#waiting.clear();
    this.#inputs?.endSearches();
    this.#cards.refuseAll();
  }

  #askPermission(request: Fields): boolean {
    const params = fieldsOf(request.params);
    if (!this.#showsCards) {
      if (!this.#server.access.full) this.#noteRefusal(params, "app");
      return false;
    }
    const input = inputOf(params);
    if (input.parentDir && this.#mayRead(textOf(input.filepath))) {
      this.#server.respond(request, acpReply(params, "allow"));
      return true;
    }
    const leavesOut = input.command || Object.keys(input).length === 0;
    if (this.#inputs && leavesOut) void this.#askInFull(this.#inputs, request, params);
    else this.#showCard(request, params);
    return true;
  }

  /**
   * Whether a file outside of the project may be opened because the user has attached it. Attaching allows
   * only reading. At Ask, a change to the file has a question of its own. At the other level it may have
   * none, so there only the app's own copies count, such as that of a long paste.
   */
  #mayRead(path: string): boolean {
    const { attached, setup } = this.#turn;
    return attached.includes(path) && (this.#allowsLooks || holdsPath(setup.services.dataDir, path));
  }

  async #askInFull(inputs: CallInputs, request: Fields, params: Fields): Promise<void> {
    this.#waiting.add(request);
    const call = fieldsOf(params.toolCall);
    const told = await inputs.of(call);
    // If the turn has ended meanwhile, the request was answered then.
    if (!this.#waiting.delete(request)) return;
    const { command } = inputOf(params);
    // The CLI asks whether a command may go to another folder, and then once more about the same command.
    const isAllowed = this.#allowed.get(call.toolCallId) === command;
    if (!command) this.#showCard(request, { ...params, told });
    else if (!told) this.#showCard(request, { ...params, options: withoutStanding(params) });
    else if (isAllowed) this.#server.respond(request, acpReply(params, "allow"));
    else {
      const { workdir } = told;
      const placed = { ...params, toolCall: { ...call, rawInput: { ...inputOf(params), workdir } } };
      this.#showCard(request, placed, resolve(this.#turn.setup.settings.cwd, textOf(workdir)));
    }
  }

  /** `folder` is where a command runs, if that is certain. */
  #showCard(request: Fields, params: Fields, folder?: string): void {
    const { choice, settings } = this.#turn.setup;
    const asked = fromAcp(params, choice.cli);
    const mayLook =
      folder && this.#allowsLooks && !namesKeptFile(asked.detail, folder, this.#server.launch.env);
    const call = fieldsOf(params.toolCall);
    // Only OpenCode's "read" and the tools of MCP servers leave out what they would do.
    const isOfServer = params.told && call.kind === "other" && asked.canSession;
    const isUnplaced = this.#inputs && inputOf(params).command && folder === undefined;
    this.#cards.ask(request, {
      card: () => {
        const card = fromAcp(fieldsOf(settings.maskSecrets(params)), choice.cli);
        return isUnplaced ? { ...card, note: FOLDER_UNKNOWN } : card;
      },
      rule: (place) => (isOfServer ? toolRule(textOf(call.title)) : standingRule(asked, place)),
      command: mayLook ? { line: asked.detail, folder } : undefined,
      respond: (decision) => {
        const sent = acpDecisionSent(params, decision);
        if (sent === "deny" || sent === "cancel") this.#noteRefusal(params, "user");
        else this.#allowed.set(call.toolCallId, inputOf(params).command);
        this.#server.respond(request, acpReply(params, decision));
        return sent;
      },
      refuse: () => this.#server.respond(request, CANCELLED),
    });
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

function inputOf({ toolCall }: Fields): Fields {
  return fieldsOf(fieldsOf(toolCall).rawInput);
}

function withoutStanding({ options }: Fields): Fields[] {
  return recordsOf(options).filter(({ kind }) => kind === "allow_once" || kind === "reject_once");
}
