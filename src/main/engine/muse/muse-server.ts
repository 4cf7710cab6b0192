import { randomBytes } from "node:crypto";
import type { Decision } from "../../../common/rules/approvals/approval-card.ts";
import { museDecision } from "../../../common/rules/approvals/approval-muse.ts";
import { type Fields, fieldsOf, jsonOf, textOf } from "../../../common/rules/loose-json.ts";
import { START_TIMEOUT_MS } from "../engine-constants.ts";
import { CLIENT_INFO, deadline, notification } from "../processes/json-rpc.ts";
import { KeptProcess } from "../processes/kept-process.ts";
import type { Answer } from "../processes/line-protocol.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

/** One `muse serve` with one session. */
export class MuseServer extends KeptProcess {
  /** The session, and every turn that has held it, had full access. Only then is anything allowed without a card. */
  grantsUnasked = true;
  /** Set by a turn. True when it shows this approval to the user. */
  onApproval?: (params: Fields) => boolean;
  #onUsage?: (params: unknown) => void;
  #now = Date.now;
  /** Muse tells of each approval twice, and the second time may come after its answer. */
  readonly #decided = new Set<string>();

  /** False when no session could be opened. Without a `sessionId` it opens a new one. */
  async open(setup: TurnSetup, sessionId: string): Promise<boolean> {
    const { services, settings, choice } = setup;
    const env = setup.env();
    this.#now = () => services.clock.now();
    this.#onUsage = (params) => services.musePlanUsages.recordUsage(env, params);

    const left = deadline(() => services.clock.steady(), START_TIMEOUT_MS);
    if (!(await this.request({ method: "initialize", params: { clientInfo: CLIENT_INFO } }, left())).ok)
      return false;
    this.send(notification("initialized"));

    // Without an approval level nobody would answer. Then all is allowed that the process's flags leave open.
    const mode = accessOf(settings).asking ? "promptUnmatched" : "allowAll";
    const fresh = { workspaceRoot: settings.cwd, approvalMode: mode, modelId: choice.model };
    const answer = await (sessionId
      ? this.command("session/resume", { sessionId, excludeItems: true }, left())
      : this.command("session/start", fresh, left()));
    if (!answer.ok) return false;
    const session = fieldsOf(answer.result.session);
    this.sessionId = textOf(session.sessionId) || sessionId;
    this.model = textOf(session.modelId);
    if (!sessionId || fieldsOf(session.approvalMode).mode === mode) return this.sessionId !== "";
    return (await this.command("session/setApprovalMode", { mode }, left())).ok;
  }

  /** A request about the open session, unless `params` names another. */
  command(method: string, params: Fields, limitMs = START_TIMEOUT_MS): Promise<Answer> {
    const about = { commandId: uuid7(this.#now()), sessionId: this.sessionId || undefined };
    return this.request({ method, params: { ...about, ...params } }, limitMs);
  }

  /** A decision that Muse offers no choice for goes out as a no. */
  decide(params: Fields, decision: Decision, message = ""): void {
    const { sessionId, approvalId, currentRequirementId: requirementId } = params;
    const choice = museDecision(params, decision, message) ?? museDecision(params, "deny", message);
    this.#decided.add(approvalKey(params));
    if (!choice || !approvalId || !requirementId) return;
    const session = sessionId || this.sessionId;
    void this.command("approval/decide", { sessionId: session, approvalId, requirementId, ...choice });
  }

  /** Plan usage and approvals also come while no turn holds the process, because its helpers run on. */
  override deliver(record: Fields): void {
    const params = fieldsOf(record.params);
    const isTaken = () => this.#decided.has(approvalKey(params)) || this.onApproval?.(params);
    if (record.method === "usage/changed") this.#onUsage?.(params);
    else if (record.method === "approval/requested") {
      if (!isTaken()) this.decide(params, this.grantsUnasked ? "allow" : "deny");
    }
    // The answer only says that the request has arrived. The decision is a command of its own.
    else if (record.method === "approval/request" && isTaken()) this.respond(record, {});
    else super.deliver(record);
  }
}

function approvalKey({ approvalId, currentRequirementId }: Fields): string {
  return jsonOf([approvalId, currentRequirementId]);
}

/** Muse takes no other kind of id for a command. */
function uuid7(now: number): string {
  const bytes = randomBytes(16);
  bytes.writeUIntBE(Math.max(0, Math.floor(now)), 0, 6);
  bytes.writeUInt8(0x70 | (bytes.readUInt8(6) & 0x0f), 6);
  bytes.writeUInt8(0x80 | (bytes.readUInt8(8) & 0x3f), 8);
  return bytes.toString("hex").replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
