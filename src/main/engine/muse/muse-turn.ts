/** A chat's turns on its kept Muse process. */

import { fromMuse, museDecisionSent } from "../../../common/rules/approvals/approval-muse.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { jsonRpcDialect } from "../processes/json-rpc.ts";
import { launchSignature } from "../processes/kept-process.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { accessOf } from "../setup/turn-argv.ts";
import { type KeptRunner, startEntry, takeForTurn } from "../turn/kept-runner.ts";
import { KeptTurn, type RunOneShot } from "../turn/kept-turn.ts";
import { standingRule } from "../turn/standing-rule.ts";
import type { Turn } from "../turn/turn.ts";
import { TurnAsks } from "../turn/turn-asks.ts";
import { interruptedEnding, naturalEnding, stoppedEnding } from "../turn/turn-result.ts";
import { modelRecord, museReader, museRecords } from "./muse-reader.ts";
import { MuseServer } from "./muse-server.ts";

/** How long Stop waits for Muse to end an interrupted turn. */
const CANCEL_GRACE_MS = 5000;

export const MUSE_KEPT: KeptRunner = {
  oneShotSwitch: "TAMSEL_MUSE_ONESHOT",
  startsTurn: () => false,
  adopts: false,

  async run(turn, pool, runOneShot) {
    const { setup } = turn;
    const { asking = "" } = accessOf(setup.settings);
    // Otherwise Muse's own judge decides first. It can be switched off only at the start.
    const judge = asking === "ask" ? { MUSE_DISABLE_APPROVAL_JUDGE: "1" } : {};
    const launch = setup.launch(setup.argv({ kept: true, sessionId: turn.sessionId() }).args, judge);
    const signature = launchSignature(launch, setup.settings.cwd) + asking;
    const server =
      takeForTurn(turn, pool, signature) ??
      startEntry(setup, launch, jsonRpcDialect(CLI_FACTS.muse.label), signature, MuseServer);
    return server instanceof MuseServer ? new MuseTurn(turn, server, pool, runOneShot).run() : runOneShot();
  },
};

class MuseTurn extends KeptTurn {
  readonly #server: MuseServer;
  readonly #runOneShot: RunOneShot;
  readonly #asks: TurnAsks;
  readonly #recordOf = museRecords();
  /** The message was written, so the turn can't be run again in another way. */
  #sent = false;
  #turnId = "";

  constructor(turn: Turn, server: MuseServer, pool: KeptProcessPool, runOneShot: RunOneShot) {
    super(turn, server, pool, museReader(turn.setup, turn.sessionId));
    this.#server = server;
    this.#runOneShot = runOneShot;
    this.#asks = new TurnAsks(turn);
    server.grantsUnasked &&= accessOf(turn.setup.settings).full;
    server.onApproval = (params) => this.#ask(params);
  }

  protected async begin(): Promise<void> {
    const { turn } = this;
    const { setup } = turn;
    const server = this.#server;
    const opened = server.sessionId !== "" || (await server.open(setup, turn.sessionId()));
    if (this.over || this.interrupted) return;
    if (!opened) return this.fallBack(this.#runOneShot);
    if (server.sessionId !== turn.sessionId()) turn.emit({ kind: "session", sessionId: server.sessionId });

    const { model } = setup.choice;
    if (model !== server.model) {
      const answer = await server.command("session/setModel", { model: { modelId: model } });
      if (!answer.ok) return this.failOn(answer);
      server.model = model;
    }
    this.reader.handleRecord(modelRecord(model));
    if (this.over || this.interrupted) return;

    this.#sent = true;
    const input = [{ type: "text", text: setup.turnPrompt }];
    const answer = await server.command("turn/start", { input, reasoningEffort: setup.effort });
    if (!answer.ok) return this.failOn(answer);
    this.#turnId = textOf(answer.result.turnId);
  }

  protected terminate(): void {
    const kill = () => this.entry.process.kill();
    if (this.#sent) {
      this.after(CANCEL_GRACE_MS, kill);
      void this.#server.command("turn/interrupt", { turnId: this.#turnId || undefined }, 0);
    } else kill();
  }

  onRequest(): boolean {
    return false;
  }

  onRecord(notification: Fields): void {
    const { turn, reader } = this;
    const { method } = notification;
    const { sessionId, turnId, terminal, approvalId, resolvedBy } = fieldsOf(notification.params);
    if (method === "approval/resolved" && resolvedBy !== "user") this.#asks.withdraw(approvalId);
    // Muse's own reminder agents run as sessions of their own in the same process.
    if (!this.#sent || (sessionId && sessionId !== this.entry.sessionId)) return;
    const isEnd = method === "turn/completed";
    if (isEnd && turnId && this.#turnId && turnId !== this.#turnId) return;

    const isCancelled = isEnd && (this.interrupted || terminal === "cancelled");
    const record = !isCancelled && this.#recordOf(notification);
    if (record) reader.handleRecord(record);
    if (!isEnd) return;
    const ending = isCancelled ? stoppedEnding(turn) : naturalEnding(turn, {}, reader.protocolError);
    this.finish(interruptedEnding(turn, this.limit.struck) ?? ending, { keep: true });
  }

  onClose(): void {
    if (this.#sent || this.interrupted) this.finish(this.endingAtClose("Muse Code stopped unexpectedly."));
    else this.fallBack(this.#runOneShot);
  }

  protected override wrapUp(): void {
    this.#server.onApproval = undefined;
    this.#asks.refuseAll();
  }

  #ask(params: Fields): boolean {
    const { settings } = this.turn.setup;
    const { approvalId, currentRequirementId } = params;
    if (this.over || !accessOf(settings).asking || !approvalId || !currentRequirementId) return false;
    if (this.#asks.has(approvalId)) return true;
    const asked = fromMuse(params);
    this.#asks.ask(approvalId, {
      card: () => fromMuse(fieldsOf(settings.maskSecrets(params))),
      rule: (place) => standingRule(asked, place),
      respond: (decision, message) => {
        this.#server.decide(params, decision === "session" ? "allow" : decision, message);
        return museDecisionSent(params, decision);
      },
      refuse: () => this.#server.decide(params, "deny"),
    });
    return true;
  }
}
