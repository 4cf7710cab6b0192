/** The Muse stand-in, kept and one-shot. It follows no real Muse. */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { type Fields, fieldsOf, parseJson, recordsOf, textOf } from "../../src/common/rules/loose-json.ts";
import { log } from "../frame.ts";
import { callOf } from "./acp-manners.ts";
import { type PlainVoice, playTurn, TURN_TOKENS, type TurnEnd } from "./plain-turn.ts";
import { Failure, print } from "./player.ts";
import { RpcPeer } from "./rpc-peer.ts";
import { readScript, released } from "./script.ts";

const MUSE = {
  product: "Muse Code",
  signedOut: "Missing Meta credentials.",
  usageLimit: "You've hit your usage limit. Try again at 8:20 PM.",
};

const UUID_7 = /^[\da-f]{8}-[\da-f]{4}-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;

const CHOICES = [
  { choiceId: "allow_once", decision: "approved" },
  { choiceId: "abort", decision: "denied", acceptsFeedback: true },
];

/** A session is saved in its log. It keeps its approval mode until it is told another. */
class Session {
  readonly id: string;
  readonly #file: string;

  constructor(resumed: string) {
    this.id = resumed || randomUUID();
    const data = process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
    this.#file = join(data, "muse", "sessions", "2026", "01", "01", this.id, "session.jsonl");
    if (resumed && !existsSync(this.#file)) throw new Failure("Session not found");
  }

  get mode(): string {
    const lines = readFileSync(this.#file, "utf8").split("\n");
    return textOf(lines.map((line) => fieldsOf(parseJson(line)).mode).findLast(Boolean));
  }

  add(record: object): void {
    if (process.argv.includes("--no-session-log")) return;
    mkdirSync(dirname(this.#file), { recursive: true });
    appendFileSync(this.#file, `${JSON.stringify(record)}\n`);
  }

  async play(text: string, voice: PlainVoice): Promise<TurnEnd> {
    this.add({ text });
    const end = await playTurn(text, MUSE, voice);
    const { fresh, cached, output } = TURN_TOKENS;
    const usage = { input_tokens: fresh + cached, cached_tokens: cached, output_tokens: output };
    if (end.status === "completed") this.add({ payload: { event: { kind: "model_completed", usage } } });
    return end;
  }
}

export class MuseServe {
  readonly #peer = new RpcPeer();
  /** Tells each decision under its approval's id. */
  readonly #decisions = new EventEmitter();
  #session = new Session("");
  #initialized = false;
  #running?: AbortController;

  serve(): Promise<void> {
    return this.#peer.serve((method, params) => this.#answer(method, params));
  }

  #answer(method: string, params: Fields): object {
    this.#initialized ||= method === "initialized";
    if (method.startsWith("initialize")) return {};
    assert.ok(this.#initialized);
    assert.match(textOf(params.commandId), UUID_7);
    if (method === "session/start" || method === "session/resume") {
      this.#session = new Session(textOf(params.sessionId));
      if (params.approvalMode) this.#session.add({ mode: params.approvalMode });
      const { id: sessionId, mode } = this.#session;
      return { session: { sessionId, modelId: params.modelId, approvalMode: { mode } } };
    }
    assert.equal(params.sessionId, this.#session.id);
    if (method === "turn/start") {
      const turnId = randomUUID();
      const running = new AbortController();
      this.#running = running;
      void setTimeout().then(() =>
        this.#run(turnId, textOf(recordsOf(params.input)[0]?.text), running.signal),
      );
      return { turnId };
    }
    if (method === "session/setApprovalMode") this.#session.add({ mode: params.mode });
    else if (method === "approval/decide") this.#decisions.emit(textOf(params.approvalId), params.choiceId);
    else if (method === "turn/interrupt") this.#peer.deaf || this.#running?.abort();
    else if (method !== "session/setModel" || readScript()?.refuseModelSwitch)
      throw new Failure("Not possible");
    return {};
  }

  async #run(turnId: string, text: string, signal: AbortSignal): Promise<void> {
    const { id: sessionId, mode } = this.#session;
    const tell = (method: string, params: object) => this.#peer.notify(method, { sessionId, ...params });
    let itemId = "";
    const end = await this.#session.play(text, {
      signal,
      goDeaf: () => {
        this.#peer.deaf = true;
      },
      fragment(channel, delta) {
        if (channel !== "text") return;
        if (!itemId) {
          itemId = randomUUID();
          tell("item/started", { item: { itemId, kind: "agentMessage" } });
        }
        tell("item/delta", { itemId, field: "text", delta });
      },
      block(channel, text) {
        if (channel === "text") tell("item/completed", { item: { itemId, kind: "agentMessage", text } });
        itemId = "";
      },
      useTool: async (action, work) => {
        const { kind, name, rawInput } = callOf(action, "");
        const asks = action.ask || (kind !== "other" && mode === "promptUnmatched");
        const allowed = isEnabled(kind) && (!asks || (await this.#ask(name, rawInput, signal)));
        if (allowed && action.runsUntil) await released(action.runsUntil, signal);
        if (allowed) await work();
        tell("item/completed", { item: { kind: "toolCall", tool: name, args: JSON.stringify(rawInput) } });
        return allowed;
      },
    });
    const terminal = end.status === "interrupted" ? "cancelled" : end.status;
    tell("turn/completed", { turnId, terminal, ...("message" in end && { error: end }) });
    const window = { usedPercent: 12, resetsAtMs: Date.now() + 3_600_000, windowDurationMins: 300 };
    if (terminal === "completed") this.#peer.notify("usage/changed", { window });
  }

  async #ask(toolName: string, rawArgs: object, signal: AbortSignal): Promise<boolean> {
    const approvalId = randomUUID();
    const ids = { sessionId: this.#session.id, approvalId, currentRequirementId: "first" };
    const params = { ...ids, toolName, rawArgs, availableChoices: CHOICES };
    const decided = once(this.#decisions, approvalId, { signal });
    this.#peer.request("approval/request", params, signal).catch(() => {});
    this.#peer.notify("approval/requested", params);
    const [choiceId] = await decided;
    this.#peer.notify("approval/resolved", { ...ids, resolvedBy: "user" });
    return choiceId === "allow_once";
  }
}

export async function runMuseExec(words: string[]): Promise<void> {
  const after = (flag: string) => (words.includes(flag) ? (words[words.indexOf(flag) + 1] ?? "") : "");
  const text = readFileSync(after("--prompt-file"), "utf8");
  log({ input: text });
  const session = new Session(after("--session-id"));
  const tell = (payload_type: string, payload: object) =>
    print({ stream: { kind: "session", id: session.id }, payload_type, payload });
  tell("run.model.configured", { model_id: after("--model") });
  const end = await session.play(text, {
    signal: new AbortController().signal,
    fragment: (channel, text) => channel === "text" && tell("run.output.delta", { text }),
    block() {},
    async useTool(action, work) {
      const { kind, name, rawInput } = callOf(action, "");
      if (isEnabled(kind)) await work();
      const edit_facts = { path: fieldsOf(rawInput).file_path };
      tell("tool.result", {
        correlation_facts: { tool_name: name },
        edit_facts,
        text: JSON.stringify(rawInput),
      });
      return isEnabled(kind);
    },
  });
  tell(`run.terminal.${end.status}`, { reason: "message" in end ? end.message : null });
}

function isEnabled(kind: "execute" | "edit" | "other"): boolean {
  return kind === "other" || !process.argv.includes(kind === "edit" ? "--disable-write" : "--disable-shell");
}
