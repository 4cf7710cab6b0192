/**
 * What goes wrong in a turn, as rows: one event leaves one row. A CLI tells of a limit or a lost login several times
 * over and in its own words. Until the turn ends those reports share an interim row, and the end says what to do.
 */
import type { ErrorMessage } from "../../common/contract/records/chat-message.ts";
import { type AgentCli, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { looksSignedOut } from "../../common/rules/clis/agent-signed-out.ts";
import type { EventOf, TurnResult } from "../engine/index.ts";
import { isQuotaError, isTransientLimit, quotaFriendlyText } from "./agent-quota.ts";
import { cliErrorLine } from "./agent-turn-log.ts";
import type { Turn } from "./turn.ts";
import type { TurnServices } from "./turn-services.ts";

/** A failure that gets a row of the app's own after the closing row. At most one of the two is set. */
export interface Holdup {
  signedOut: boolean;
  /** The CLI's words about a usage limit or a busy service. */
  quotaText: string;
}

export class TurnTrouble {
  /** The CLI has said that its login is gone. Its further errors only follow from that. */
  signedOut = false;
  readonly #services: TurnServices;
  readonly #turn: Turn;
  /** The first error and the first retry that told of a limit. */
  readonly #quotaTexts = { error: "", retry: "" };
  /**
   * The row about a retry or a limit. A retry is over when the turn is, but a limit that was reached stays
   * worth knowing.
   */
  #interim: { id: string; isLimit: boolean } | undefined;
  #lastError: { id: string; said: string } | undefined;
  #warned = false;

  constructor(services: TurnServices, turn: Turn) {
    this.#services = services;
    this.#turn = turn;
  }

  report(event: EventOf<"error" | "retry">): void {
    const { address, cli, rows } = this.#turn;
    const { kind, message } = event;
    const line = cliErrorLine(event, { chatId: address.chatId, cli });
    if (!line) return;
    this.#services.log(line);
    if (kind === "retry" && event.recovered) return;

    this.signedOut ||= "signedOut" in event || looksSignedOut(message);
    if (this.signedOut) return;
    if (isQuotaError(message)) {
      this.#quotaTexts[kind] ||= message;
      this.#showInterim(quotaFriendlyText(message), {
        isLimit: kind === "error" && !isTransientLimit(message),
      });
    } else if (kind === "retry") {
      this.#showInterim(message, { isLimit: false });
    } else {
      const row = rows.addError(message);
      if (row) this.#lastError = { id: row.id, said: message };
    }
  }

  /** A limit that is reached is a row. One that is near is a note, once a turn and once for each reset. */
  limit({ status, message, resetsAt }: EventOf<"rate-limit">): void {
    const { chats } = this.#services;
    const { address, rows } = this.#turn;
    if (status === "rejected") {
      this.#showInterim(message, { isLimit: true });
      return;
    }
    if (this.#warned) return;
    this.#warned = true;
    if (resetsAt && resetsAt === chats.readChat(address)?.limitNoteResetsAt) return;
    chats.updateChat(address, { limitNoteResetsAt: resetsAt }, { quiet: true });
    rows.tell({ kind: "note", text: message, ...(resetsAt && { until: resetsAt * 1000 }) });
  }

  /** Leaves a failed turn with a row that says why, unless it returns a `Holdup`, which gets its own row. */
  finish(result: TurnResult): Holdup {
    const { error = "" } = result;
    const failed = !result.ok && result.outcome !== "stopped";
    const signedOut = failed && (this.signedOut || looksSignedOut(error));
    const limitSaid = [this.#quotaTexts.error, error, this.#quotaTexts.retry].find(isQuotaError);
    const quotaText = (failed && !signedOut && limitSaid) || "";
    const isHoldup = signedOut || quotaText !== "";

    if (this.#interim && (isHoldup || !this.#interim.isLimit))
      this.#turn.rows.patch(this.#interim.id, { resolved: true });
    if (error && !isHoldup)
      this.#showFailure(error, { crashed: "failure" in result && result.failure === "crash" });
    return { signedOut, quotaText };
  }

  #showInterim(text: string, { isLimit }: { isLimit: boolean }): void {
    const { rows } = this.#turn;
    if (this.#interim?.isLimit) return;
    if (this.#interim) rows.patch(this.#interim.id, { text });
    const id = this.#interim?.id ?? rows.addError(text)?.id;
    if (id) this.#interim = { id, isLimit };
  }

  #showFailure(error: string, { crashed }: { crashed: boolean }): void {
    const { cli, rows } = this.#turn;
    const last = this.#lastError;
    if (!crashed || !cli) {
      // An agent that could not even start has said nothing.
      if (!last) rows.addError(error);
    } else if (last?.said === error) rows.patch(last.id, crashFields(cli, error));
    else rows.add({ role: "assistant", kind: "error", ...crashFields(cli, error) });
  }
}

/** The engine's own sentence for a program without last words. The row says the same already. */
const SILENT = /^[\w ]+ stopped unexpectedly\.$/;

function crashFields(cli: AgentCli, error: string): Pick<ErrorMessage, "text" | "crash"> {
  const lastWords = SILENT.test(error) ? "" : error;
  const told = `${CLI_FACTS[cli].label} stopped unexpectedly. Send a message to carry on.`;
  return { text: [told, lastWords].filter(Boolean).join("\n\n"), crash: { cli, lastWords } };
}
