/** One kept process of the Grok, Kimi, OpenCode or Cursor stand-in. */
import assert from "node:assert/strict";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../src/common/rules/loose-json.ts";
import { type AcpProgram, type Call, MANNERS, type Manners } from "./acp-manners.ts";
import {
  newSession,
  playMessage,
  type Session,
  type Speaker,
  savedSession,
  TURN_COST_USD,
} from "./acp-voice.ts";
import { TURN_TOKENS } from "./plain-turn.ts";
import { Failure } from "./player.ts";
import { RpcPeer } from "./rpc-peer.ts";
import { readScript } from "./script.ts";

const PERMISSION_OPTIONS = [
  { optionId: "always", kind: "allow_always", name: "Always allow" },
  { optionId: "once", kind: "allow_once", name: "Allow once" },
  { optionId: "reject", kind: "reject_once", name: "Reject" },
];

const CURSOR_MODELS = ["default", "gpt-5.6-sol"];
const CURSOR_EFFORTS = ["low", "medium", "high"];

export class AcpSession {
  readonly #program: AcpProgram;
  readonly #manners: Manners;
  readonly #words: string[];
  readonly #peer = new RpcPeer();
  readonly #picked = new Map([
    ["model", "default"],
    ["reasoning", "medium"],
  ]);
  #session: Session;
  #meta: Fields = {};
  #running?: AbortController;

  constructor(program: AcpProgram, words: string[]) {
    this.#program = program;
    this.#manners = MANNERS[program];
    this.#words = words;
    this.#session = newSession(this.#manners);
  }

  serve(): Promise<void> {
    return this.#peer.serve(async (method, params) => {
      try {
        return await this.#answer(method, params);
      } catch (error) {
        if (error instanceof Failure && this.#program === "opencode")
          error.message = `Internal error: ${error.message}`;
        throw error;
      }
    });
  }

  #answer(method: string, params: Fields): object {
    const isCursor = this.#program === "cursor";
    if (method === "initialize") return { protocolVersion: 1 };
    if (method === "session/new" || method === (isCursor ? "session/load" : "session/resume"))
      return this.#open(params);
    if (method === "cursor/list_available_models" && isCursor) {
      const configOptions = [{ id: "reasoning", currentValue: "medium" }];
      return { models: [{ value: "gpt-5.6-sol", configOptions }] };
    }
    if (method.startsWith("_")) throw new Failure("Method not found");
    assert.equal(params.sessionId, this.#session.id);
    if (method === "session/cancel") {
      if (!this.#peer.deaf) this.#running?.abort();
      return {};
    }
    if (method === "session/prompt") return this.#turn(textOf(recordsOf(params.prompt)[0]?.text));
    if (method === "session/set_mode") return this.#pick("mode", textOf(params.modeId));
    if (method === "session/set_config_option")
      return this.#pick(textOf(params.configId), textOf(params.value));
    throw new Failure("Method not found");
  }

  #open({ sessionId, cwd, mcpServers, _meta }: Fields): object {
    assert.ok(cwd && Array.isArray(mcpServers));
    process.chdir(textOf(cwd));
    if (readScript()?.signedOut) throw new Failure("Authentication required");
    const session = sessionId ? savedSession(this.#manners, textOf(sessionId)) : this.#session;
    // OpenCode's kept process doesn't say here what is wrong. Its one-shot run does.
    if (!session)
      throw new Failure(this.#program === "opencode" ? "OpenCode service failure" : "Session not found");
    this.#session = session;
    this.#meta = fieldsOf(_meta);
    if (this.#program === "cursor") for (const text of session.answers) this.#chunk("text", text);
    return { ...(!sessionId && { sessionId: session.id }), ...this.#pickers() };
  }

  #pick(id: string, value: string): object {
    if (id === "model" && readScript()?.refuseModelSwitch) throw new Failure(`Model not found: ${value}`);
    if (id === "mode") this.#session.mode = value;
    else this.#picked.set(id, value);
    return this.#pickers();
  }

  #pickers(): object {
    const { modes } = this.#manners;
    const picker = (id: string, values: string[], currentValue = this.#picked.get(id)) => ({
      id,
      currentValue,
      options: values.map((value) => ({ value })),
    });
    switch (this.#program) {
      case "grok":
        return { models: { currentModelId: this.#picked.get("model") } };
      case "kimi":
        return {
          configOptions: [picker("model", ["kimi-code/k3"]), picker("thinking", [])],
          modes: { availableModes: modes.map((id) => ({ id })) },
        };
      case "opencode":
        return { configOptions: [picker("model", []), picker("mode", modes, this.#session.mode)] };
      case "cursor":
        return { configOptions: [picker("model", CURSOR_MODELS), picker("reasoning", CURSOR_EFFORTS)] };
    }
  }

  async #turn(text: string): Promise<object> {
    const session = this.#session;
    const access = { words: this.#words, mode: session.mode, meta: this.#meta };
    this.#running = new AbortController();
    const speaker = this.#speaker(this.#running.signal);
    const stopReason = await playMessage(text, { manners: this.#manners, session, access }, speaker);
    return { stopReason, ...this.#charge() };
  }

  #speaker(signal: AbortSignal): Speaker {
    return {
      signal,
      fragment: (channel, piece) => this.#chunk(channel, piece),
      goDeaf: () => {
        this.#peer.deaf = true;
      },
      announce: (call) => {
        for (const update of this.#manners.announce(call)) this.#update(update);
      },
      ask: (call) => this.#ask(call, signal),
      ended: ({ toolCallId }, outcome) => {
        const status = outcome === "ran" ? "completed" : "failed";
        this.#update({ sessionUpdate: "tool_call_update", toolCallId, status });
      },
    };
  }

  /**
   * A tool named "cursor/ask_question" or "cursor/create_plan" stands for Cursor's request of that name. The
   * agent says the reply aloud.
   */
  async #ask({ name, ...call }: Call, signal: AbortSignal): Promise<boolean> {
    if (name.startsWith("cursor/")) {
      const { outcome } = await this.#request(name, call.rawInput, signal);
      this.#chunk("text", JSON.stringify(outcome));
      return true;
    }
    const asked = { toolCall: { ...call, title: name }, options: PERMISSION_OPTIONS };
    const { optionId } = fieldsOf((await this.#request("session/request_permission", asked, signal)).outcome);
    assert.notEqual(optionId, "always", "That option writes a lasting rule to the user's settings.");
    // OpenCode sends this although the app has said that it writes no files.
    if (optionId === "once" && call.kind === "edit" && this.#program === "opencode")
      await this.#request("fs/write_text_file", call.rawInput, signal);
    return optionId === "once";
  }

  #request(method: string, params: object, signal: AbortSignal): Promise<Fields> {
    return this.#peer.request(method, { sessionId: this.#session.id, ...params }, signal);
  }

  /** Tells the turn's figures, and returns those that belong in the answer to its prompt. */
  #charge(): object {
    const { fresh, cached, output } = TURN_TOKENS;
    const usage = { inputTokens: fresh, cachedReadTokens: cached, outputTokens: output };
    if (this.#program === "grok") {
      const tell = (update: object) => this.#update(update, "_x.ai/session_notification");
      const request = { input_tokens: fresh, cache_read_input_tokens: cached, output_tokens: output };
      tell({ sessionUpdate: "response_completed", usage: request });
      tell({
        sessionUpdate: "turn_completed",
        usage: { ...usage, inputTokens: fresh + cached, costUsdTicks: TURN_COST_USD * 1e10 },
      });
      return {};
    }
    const context = { sessionUpdate: "usage_update", used: fresh + cached, size: 100_000 };
    const cost = { amount: this.#session.answers.length * TURN_COST_USD, currency: "USD" };
    this.#update(this.#program === "kimi" ? context : { ...context, cost });
    return this.#program === "kimi" ? {} : { usage };
  }

  #chunk(channel: "text" | "thinking", text: string): void {
    const sessionUpdate = channel === "text" ? "agent_message_chunk" : "agent_thought_chunk";
    this.#update({ sessionUpdate, content: { type: "text", text } });
  }

  #update(update: object, method = "session/update"): void {
    this.#peer.notify(method, { sessionId: this.#session.id, update });
  }
}
