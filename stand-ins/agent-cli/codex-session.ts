/** The Codex stand-in, kept and one-shot. Its habits are those of version 0.177.3. */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, relative, resolve } from "node:path";
import { text as readAll } from "node:stream/consumers";
import { setTimeout } from "node:timers/promises";
import { type Fields, fieldsOf, parseJson, recordsOf, textOf } from "../../src/common/rules/loose-json.ts";
import { log } from "../frame.ts";
import { type PlainVoice, plainActions, playTurn, TURN_TOKENS, type TurnEnd } from "./plain-turn.ts";
import { Failure, print } from "./player.ts";
import { RpcPeer } from "./rpc-peer.ts";
import { type Action, released, type ToolAction } from "./script.ts";

const CODEX = {
  product: "Codex",
  signedOut: "unexpected status 401 Unauthorized: Missing bearer or basic authentication in header",
  refusedKey: "unexpected status 401 Unauthorized: Incorrect API key provided: made-up.",
  usageLimit: "You’ve hit your usage limit. Try again later.",
  overloaded: "Selected model is at capacity. Please try a different model.",
};

/** The permission profiles that only read. The second is the app's own. */
const READS = [":read-only", "tamsel-planner"];
const FULL = "dangerFullAccess";

/** From the answer to `turn/start` until the turn has begun, and can be interrupted. */
const BEGIN_MS = 30;

interface Policy {
  /** The name of a permission profile, or full access. */
  sandbox: string;
  approval: string;
}

/**
 * A thread is saved in its log, which its first turn makes. It keeps the policy of its last turn until it is
 * given another.
 */
class Thread {
  readonly id: string;
  policy: Policy = { sandbox: READS[0]!, approval: "never" };
  requests = 0;
  readonly #file: string;

  constructor(resumed: string) {
    this.id = resumed || randomUUID();
    const home = process.env.CODEX_HOME || join(homedir(), ".codex");
    this.#file = join(home, "sessions", "2026", "01", "01", `rollout-2026-01-01T00-00-00-${this.id}.jsonl`);
    if (!resumed) return;
    if (!existsSync(this.#file)) throw new Failure(`no rollout found for thread id ${resumed}`);
    for (const line of readFileSync(this.#file, "utf8").split("\n")) {
      const { type, payload } = fieldsOf(parseJson(line));
      if (type === "turn_context") this.policy = payload as Policy;
      if (type === "token_usage_record") this.requests++;
    }
  }

  async play(text: string, voice: PlainVoice): Promise<TurnEnd> {
    this.#add("event_msg", { type: "task_started", model_context_window: 258_400 });
    this.#add("turn_context", this.policy);
    const end = await playTurn(text, CODEX, voice);
    if (end.status !== "completed") return end;
    this.requests++;
    this.#add("token_usage_record", { thread_id: this.id, usage: usageOf(1) });
    return end;
  }

  /** Codex asks for nothing inside its sandbox. In a script, `ask` marks a call that wants to leave it. */
  verdictOn(action: ToolAction): "run" | "ask" | "refuse" {
    const { sandbox, approval } = this.policy;
    const path = "write" in action ? action.write : "edit" in action ? action.edit : "";
    const leaves = action.ask || (path && (READS.includes(sandbox) || relative(".", path).startsWith("..")));
    if (!leaves || sandbox === FULL) return "run";
    return approval === "never" ? "refuse" : "ask";
  }

  #add(type: string, payload: object): void {
    mkdirSync(dirname(this.#file), { recursive: true });
    appendFileSync(this.#file, `${JSON.stringify({ timestamp: new Date().toISOString(), type, payload })}\n`);
  }
}

export class CodexAppServer {
  readonly #peer = new RpcPeer();
  #thread = new Thread("");
  #experimental = false;
  #turn?: { id: string; stop: AbortController; steers: Fields[] };

  serve(): Promise<void> {
    return this.#peer.serve((method, params) => this.#answer(method, params));
  }

  #answer(method: string, params: Fields): object {
    if (method === "initialize") this.#experimental = fieldsOf(params.capabilities).experimentalApi === true;
    if (method.startsWith("initialize")) return {};
    if (method === "thread/start" || method === "thread/resume") {
      this.#thread = new Thread(textOf(params.threadId));
      if (params.threadId) void setTimeout().then(() => this.#tellUsage("an-earlier-turn"));
      return { thread: { id: this.#thread.id } };
    }
    assert.equal(params.threadId, this.#thread.id);
    if (method === "turn/start") {
      const id = randomUUID();
      void setTimeout(BEGIN_MS).then(() => this.#run(id, params));
      return { turn: { id } };
    }
    if (method === "thread/backgroundTerminals/clean" && this.#experimental) return {};
    if (!this.#turn || this.#turn.id !== (params.turnId ?? params.expectedTurnId))
      throw new Failure("no active turn");
    if (method === "turn/steer") this.#turn.steers.push(params);
    else if (method !== "turn/interrupt") throw new Failure(`unknown method ${method}`);
    else if (!this.#peer.deaf) this.#turn.stop.abort();
    return {};
  }

  async #run(id: string, { input, permissions, sandboxPolicy, approvalPolicy }: Fields): Promise<void> {
    const thread = this.#thread;
    const sandbox = permissions ?? fieldsOf(sandboxPolicy).type ?? thread.policy.sandbox;
    thread.policy = { sandbox: textOf(sandbox), approval: textOf(approvalPolicy ?? thread.policy.approval) };
    const turn = { id, stop: new AbortController(), steers: [] as Fields[] };
    const about = { threadId: thread.id, turnId: id };
    const tell = (method: string, params: object) => this.#peer.notify(method, { ...about, ...params });
    this.#turn = turn;
    tell("turn/started", { turnId: undefined, turn: { id } });

    const readJoins = (): Action[] =>
      turn.steers.splice(0).flatMap(({ input, clientUserMessageId: clientId }) => {
        tell("item/completed", { item: { type: "userMessage", id: randomUUID(), clientId, content: input } });
        return plainActions(wordsIn(input), CODEX, { joined: true });
      });
    const end = await thread.play(wordsIn(input), {
      signal: turn.stop.signal,
      readJoins,
      goDeaf: () => {
        this.#peer.deaf = true;
      },
      fragment: (channel, delta) => channel === "text" && tell("item/agentMessage/delta", { delta }),
      block(channel, text) {
        const item =
          channel === "text" ? { type: "agentMessage", text } : { type: "reasoning", summary: [text] };
        tell("item/completed", { item: { id: randomUUID(), ...item } });
      },
      useTool: async (action, work) => {
        const item = itemFor(action);
        tell("item/started", { item });
        const verdict = thread.verdictOn(action);
        const ask = { ...about, itemId: item.id, command: item.command };
        const asked = () => this.#peer.request(`item/${item.type}/requestApproval`, ask, turn.stop.signal);
        const allowed =
          verdict === "ask" ? /^accept/.test(textOf((await asked()).decision)) : verdict === "run";
        if (allowed && action.runsUntil) await released(action.runsUntil, turn.stop.signal);
        if (allowed) await work();
        tell("item/completed", { item: { ...item, status: allowed ? "completed" : "declined" } });
        return allowed;
      },
    });

    this.#turn = undefined;
    // Codex tells this also after a turn that used nothing. Then the figures are those of an earlier turn.
    this.#tellUsage(id);
    const error = end.status === "failed" ? { message: end.message } : null;
    tell("turn/completed", { turnId: undefined, turn: { id, status: end.status, error } });
  }

  #tellUsage(turnId: string): void {
    const { id: threadId, requests } = this.#thread;
    const figures = (count: number) => {
      const { input_tokens, cached_input_tokens, output_tokens } = usageOf(count);
      return {
        inputTokens: input_tokens,
        cachedInputTokens: cached_input_tokens,
        outputTokens: output_tokens,
      };
    };
    const tokenUsage = { last: figures(1), total: figures(requests) };
    if (requests > 0) this.#peer.notify("thread/tokenUsage/updated", { threadId, turnId, tokenUsage });
  }
}

export async function runCodexExec(words: string[]): Promise<void> {
  const [resumed = "", ...afterResume] = words.includes("resume")
    ? words.slice(words.indexOf("resume") + 1)
    : [];
  const misplaced = afterResume.find((word) => word === "--sandbox" || word === "--add-dir");
  if (misplaced) throw new Failure(`error: unexpected argument '${misplaced}' found`);
  const thread = new Thread(resumed);
  const text = await readAll(process.stdin);
  log({ input: text });

  const isFull = words.includes("--dangerously-bypass-approvals-and-sandbox");
  const [, profile] = words.join("\n").match(/^default_permissions="(.*)"$/m) ?? [];
  thread.policy = { sandbox: isFull ? FULL : (profile ?? thread.policy.sandbox), approval: "never" };
  print({ type: "thread.started", thread_id: thread.id });
  const complete = (item: object) => print({ type: "item.completed", item });
  const end = await thread.play(text, {
    signal: new AbortController().signal,
    fragment() {},
    block: (channel, text) => complete({ type: channel === "text" ? "agent_message" : "reasoning", text }),
    retry: () => print({ type: "error", message: "Reconnecting... 1/5" }),
    async useTool(action, work) {
      const allowed = thread.verdictOn(action) === "run";
      if (allowed) await work();
      const { changes, ...item } = itemFor(action);
      const paths = changes?.map(({ path, kind }) => ({ path, kind: kind.type }));
      complete({ ...item, changes: paths, status: allowed ? "completed" : "failed" });
      return allowed;
    },
  });
  if (end.status !== "failed") return print({ type: "turn.completed", usage: usageOf(thread.requests) });
  print({ type: "error", message: end.message });
  print({ type: "turn.failed", error: { message: end.message } });
  process.exitCode = 1;
}

function itemFor(action: ToolAction) {
  const item = (
    type: string,
    more: { command?: string; changes?: Change[]; tool?: string; arguments?: object; query?: string },
  ) => ({
    id: `call_${randomUUID()}`,
    type,
    ...more,
  });
  const change = (path: string, type: string, diff: string) =>
    item("fileChange", { changes: [{ path: resolve(path), kind: { type }, diff }] });
  if ("run" in action) return item("commandExecution", { command: `/bin/bash -lc '${action.run}'` });
  if ("write" in action) return change(action.write, "add", action.content);
  if ("edit" in action) return change(action.edit, "update", `@@ -1 +1 @@\n-${action.old}\n+${action.new}\n`);
  if (action.tool === "web_search") return item("webSearch", action.input);
  return item("mcpToolCall", { tool: action.tool, arguments: action.input });
}

interface Change {
  path: string;
  kind: { type: string };
  diff: string;
}

function usageOf(requests: number) {
  const { fresh, cached, output } = TURN_TOKENS;
  return {
    input_tokens: (fresh + cached) * requests,
    cached_input_tokens: cached * requests,
    output_tokens: output * requests,
  };
}

function wordsIn(input: unknown): string {
  return textOf(recordsOf(input)[0]?.text);
}
