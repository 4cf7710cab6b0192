/** One process of the Claude stand-in: its queue of messages, its turns, its control requests and its background agents. */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { text as readAll } from "node:stream/consumers";
import { setTimeout } from "node:timers/promises";
import {
  type Fields,
  fieldsOf,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../src/common/rules/loose-json.ts";
import { log } from "../frame.ts";
import { actionsFor } from "./answers.ts";
import { refused, reportFailure } from "./claude-errors.ts";
import { type Flags, readFlags } from "./claude-flags.ts";
import { Permissions } from "./claude-permissions.ts";
import { readSettings } from "./claude-settings.ts";
import { openTranscript } from "./claude-transcript.ts";
import { type ClaudeProcess, claudeVoice, type ToolCall } from "./claude-voice.ts";
import { Failure, inputLines, play, print } from "./player.ts";
import { type Action, readScript } from "./script.ts";

const BASE_TOKENS = 12_000;
const RECOVERY_MS = 1500;
/** From the end of a background agent to the turn that reports on it. */
const REPORT_AFTER_MS = 300;
const COST_PER_TURN_USD = 0.01;
const INTERRUPTED = {
  subtype: "error_during_execution",
  is_error: true,
  errors: ["[ede_diagnostic] result_type=user last_content_type=n/a stop_reason=null"],
  result: undefined,
};

/** A message of the app's, or the report on a background agent. */
type Job = { message: Fields } | { report: string };

export class ClaudeSession implements ClaudeProcess {
  readonly flags: Flags;
  readonly standingPrompt: string;
  readonly #sessionId: string;
  readonly #transcript: ReturnType<typeof openTranscript>;
  readonly #queue: Job[] = [];
  /** The tasks that run in the background, each with what stops it. */
  readonly #tasks = new Map<Fields, AbortController>();
  readonly #asking = new Map<unknown, (answer: Fields) => void>();
  readonly #permissions: Permissions;
  /** The id of the app's own hook, which is asked before each call. */
  #hook = "";
  /** The model of each turn that was answered in this session, also by its earlier processes. */
  readonly #charged: string[];
  #model: string;
  /** The backup model, from a switch to the end of that turn. */
  #backup = "";
  #running?: AbortController;
  #deaf = false;
  #ids = 0;
  #tokens = BASE_TOKENS;
  #lastWords = "";

  /** Throws when Claude can't run with these arguments. */
  constructor(words: string[]) {
    this.flags = readFlags(words);
    const { resume, model = "" } = this.flags;
    this.#model = model;
    this.#sessionId = resume ?? randomUUID();
    this.#transcript = openTranscript(this.#sessionId);
    if (resume && !this.#transcript.exists) failToResume(resume);

    const { earlier } = this.#transcript;
    const recorded = earlier.find((record) => "standingPrompt" in record);
    // A session keeps the standing prompt that it began with, unless it is told not to.
    const keepsPrompt = recorded && this.flags["system-prompt-snapshot"] !== "off";
    this.standingPrompt = textOf(keepsPrompt ? recorded.standingPrompt : this.flags["append-system-prompt"]);
    this.#charged = earlier.flatMap(({ charged }) => listOf(charged).map(textOf));
    const settings = readSettings(this.flags);
    this.#permissions = new Permissions(this.flags, settings);
    settings.runStartHooks();
  }

  /**
   * A one-shot process ends by itself once it has nothing left to do. A kept one ends with its input, unless
   * it is deaf.
   */
  async serve(): Promise<void> {
    const delay = readScript()?.startDelayMs;
    if (delay) await setTimeout(delay);
    if (!this.flags["input-format"]) {
      const text = await readAll(process.stdin);
      log({ input: text });
      this.#enqueue({ message: { message: { content: [{ type: "text", text }] } } });
      return;
    }
    for await (const line of inputLines()) {
      log({ input: line });
      this.#hear(fieldsOf(parseJson(line)));
    }
    if (!this.#deaf && (this.#running || this.#tasks.size > 0)) process.exit(0);
  }

  newId(prefix: string): string {
    return `${prefix}_${process.pid}_${++this.#ids}`;
  }

  grow(text: string): object {
    this.#tokens += Math.ceil(text.length / 4);
    return { input_tokens: 4, cache_read_input_tokens: this.#tokens, output_tokens: 1 };
  }

  said(text: string): void {
    this.#lastWords = text;
  }

  switchToBackup(): boolean {
    this.#backup = this.flags["fallback-model"] ?? "";
    const models = { original_model: unmarked(this.#model), fallback_model: unmarked(this.#backup) };
    if (this.#backup) print({ type: "system", subtype: "model_fallback", trigger: "overloaded", ...models });
    return this.#backup !== "";
  }

  goDeaf(): void {
    this.#deaf = true;
  }

  readJoins(): Action[] {
    const joins = this.#queue.filter(isJoin);
    for (const join of joins) this.#queue.splice(this.#queue.indexOf(join), 1);
    return joins.flatMap((join) => this.#read(join));
  }

  async permit(call: ToolCall, insist: boolean, signal: AbortSignal): Promise<string> {
    const { name, input } = call;
    if (!this.#permissions.isOffered(name)) return `Error: No such tool available: ${name}.`;
    const hook = await this.#askHook(call, signal);
    if (hook.permissionDecision === "deny")
      return textOf(hook.permissionDecisionReason) || "Denied by a hook.";
    Object.assign(fieldsOf(input), hook.updatedInput);
    const verdict = insist || hook.permissionDecision === "ask" ? "ask" : this.#permissions.verdictOn(name);
    if (verdict !== "ask") return verdict === "run" ? "" : verdict.refusal;

    const suggestion = this.#permissions.suggestionFor(name);
    const answer = await this.#ask(
      {
        subtype: "can_use_tool",
        tool_name: name,
        tool_use_id: call.id,
        input,
        ...(!hook.permissionDecision && { permission_suggestions: [suggestion] }),
      },
      signal,
    );
    if (answer.behavior === "deny") return textOf(answer.message) || "Denied.";
    assert.equal(answer.behavior, "allow");
    // After a rule that asks, Claude runs the input that comes with the yes.
    if (this.#permissions.asksByRule(name)) Object.assign(fieldsOf(input), answer.updatedInput);
    else assert.deepEqual(answer.updatedInput, JSON.parse(JSON.stringify(input)), "A yes returns the input.");
    this.#permissions.update(answer.updatedPermissions);
    return "";
  }

  /** What the app's hook says of the call, before anybody else is asked. */
  async #askHook({ id, name, input }: ToolCall, signal: AbortSignal): Promise<Fields> {
    if (!this.#hook || readScript()?.hooksAreOff) return {};
    const call = {
      tool_name: name,
      tool_input: input,
      permission_mode: this.#permissions.mode,
      cwd: process.cwd(),
    };
    const request = { subtype: "hook_callback", callback_id: this.#hook, tool_use_id: id, input: call };
    return fieldsOf((await this.#ask(request, signal)).hookSpecificOutput);
  }

  #ask(request: object, signal: AbortSignal): Promise<Fields> {
    const id = this.newId("request");
    print({ type: "control_request", request_id: id, request });
    return new Promise<Fields>((resolve, reject) => {
      this.#asking.set(id, resolve);
      signal.addEventListener("abort", () => {
        if (this.#asking.delete(id)) print({ type: "control_cancel_request", request_id: id });
        reject(signal.reason);
      });
    });
  }

  inBackground(task: Fields, work: (signal: AbortSignal) => Promise<void>, end: Fields): void {
    const list = () =>
      print({ type: "system", subtype: "background_tasks_changed", tasks: [...this.#tasks.keys()] });
    const stop = new AbortController();
    this.#tasks.set(task, stop);
    list();
    print({ type: "system", subtype: "task_started", ...task, is_backgrounded: true });
    // The work begins after the call's receipt, which the caller is about to print.
    setImmediate(async () => {
      const ended = await work(stop.signal).then(
        () => end,
        (error) => {
          if (!stop.signal.aborted) throw error;
          return { ...end, status: "stopped", summary: "Stopped." };
        },
      );
      this.#tasks.delete(task);
      print({
        type: "system",
        subtype: "task_updated",
        task_id: task.task_id,
        patch: { status: ended.status },
      });
      print({ type: "system", subtype: "task_notification", ...task, ...ended });
      list();
      // Claude reports on a task that it was told to stop, but not on one that it gave up itself.
      if (end.status === "stopped") return;
      await setTimeout(REPORT_AFTER_MS);
      this.#enqueue({ report: `${task.description} reports: ${ended.summary}` });
    });
  }

  #hear(record: Fields): void {
    if (record.type === "user") {
      const { role, content } = fieldsOf(record.message);
      assert.deepEqual([role, recordsOf(content).at(-1)?.type], ["user", "text"]);
      if (record.uuid) print({ type: "command_lifecycle", command_uuid: record.uuid, state: "queued" });
      this.#enqueue({ message: record });
    } else if (record.type === "control_request") {
      const answer = this.#control(fieldsOf(record.request));
      const outcome = answer
        ? { subtype: "success", response: answer }
        : { subtype: "error", error: "Not now." };
      if (!this.#deaf)
        print({ type: "control_response", response: { ...outcome, request_id: record.request_id } });
    } else {
      assert.equal(record.type, "control_response");
      const { request_id: id, response } = fieldsOf(record.response);
      this.#asking.get(id)?.(fieldsOf(response));
      this.#asking.delete(id);
    }
  }

  /** Answers a control request. Undefined is a refusal. */
  #control(request: Fields): object | undefined {
    if (request.subtype === "interrupt") {
      if (!this.#deaf) this.#running?.abort();
      return {};
    }
    if (request.subtype === "cancel_async_message") {
      const at = this.#queue.findIndex(
        (job) => "message" in job && job.message.uuid === request.message_uuid,
      );
      if (at >= 0) this.#queue.splice(at, 1);
      return { cancelled: at >= 0 };
    }
    if (request.subtype === "stop_task") {
      const task = [...this.#tasks.keys()].find(({ task_id }) => task_id === request.task_id);
      if (task) this.#tasks.get(task)?.abort();
      return task && {};
    }
    if (request.subtype === "initialize") {
      const [hook] = recordsOf(fieldsOf(request.hooks).PreToolUse);
      this.#hook = textOf(listOf(hook?.hookCallbackIds)[0]);
      return {};
    }
    if (request.subtype !== "set_model" || readScript()?.refuseModelSwitch) return undefined;
    this.#model = textOf(request.model);
    return {};
  }

  #enqueue(job: Job): void {
    this.#queue.push(job);
    if (!this.#running) void this.#work();
  }

  async #work(): Promise<void> {
    for (let job = this.#queue.shift(); job; job = this.#queue.shift()) {
      this.#running = new AbortController();
      await this.#turn(job, this.#running.signal);
      if (this.#running.signal.aborted) await this.#recover();
    }
    this.#running = undefined;
  }

  /**
   * After an interrupt, added messages stay in the queue for a moment, in which the app can take them back.
   */
  async #recover(): Promise<void> {
    const until = Date.now() + RECOVERY_MS;
    while (this.#queue.some(isJoin) && Date.now() < until) await setTimeout(10);
  }

  async #turn(job: Job, signal: AbortSignal): Promise<void> {
    const known = this.#tokens;
    const session = { session_id: this.#sessionId };
    this.#lastWords = "";
    this.#backup = "";
    this.#transcript.add({ ...job, standingPrompt: this.standingPrompt });
    print({ type: "system", subtype: "init", ...session, model: unmarked(this.#model) });
    print({ type: "system", subtype: "status", status: "requesting" });
    const failure = await this.#answer(job, signal).catch((error) => {
      if (error instanceof Failure) return reportFailure(error);
      if (signal.aborted) return INTERRUPTED;
      throw error;
    });
    const usage = { input_tokens: 4, cache_read_input_tokens: known, output_tokens: this.#tokens - known };
    if (this.flags["include-partial-messages"])
      print({ type: "stream_event", event: { type: "message_delta", usage } });
    const tokens = { inputTokens: 4, cacheReadInputTokens: known, outputTokens: this.#tokens - known };
    const charged = failure && this.#tokens === known ? [] : [this.#backup || this.#model];
    this.#charged.push(...charged);
    this.#transcript.add({ charged });
    print({
      type: "result",
      subtype: "success",
      ...session,
      is_error: false,
      result: this.#lastWords,
      num_turns: 1,
      usage,
      modelUsage: usageByModel(this.#charged),
      total_cost_usd: this.#charged.length * COST_PER_TURN_USD,
      model_usage_since_last_result: usageByModel(charged, tokens),
      ...("report" in job && { origin: { kind: "task-notification" } }),
      ...failure,
    });
  }

  /** Messages that were added too late for the last turn are all read in this one. */
  async #answer(job: Job, signal: AbortSignal): Promise<undefined> {
    if (readScript()?.signedOut) throw refused("no-login", () => false);
    await play([...this.#read(job), ...(isJoin(job) ? this.readJoins() : [])], claudeVoice(this, signal));
  }

  #read(job: Job): Action[] {
    if ("report" in job) return [{ say: job.report }];
    const { message } = job;
    if (this.flags["replay-user-messages"]) print({ ...message, isReplay: true });
    const read = {
      text: textOf(recordsOf(fieldsOf(message.message).content).at(-1)?.text),
      lean: this.flags.settings?.includes("disableClaudeAiConnectors") ?? false,
      joined: Boolean(message.uuid),
      first: this.#charged.length === 0 && !this.flags.resume,
      readOnly: this.flags["permission-mode"] === "plan",
    };
    return actionsFor(read, "Claude Code");
  }
}

function failToResume(sessionId: string): never {
  const reason = `No conversation found with session ID: ${sessionId}`;
  const failure = { is_error: true, errors: [reason], startup_failure_reason: "resume_target_not_found" };
  print({
    type: "result",
    subtype: "error_during_execution",
    session_id: sessionId,
    num_turns: 0,
    ...failure,
  });
  throw new Error(reason);
}

/** `models` has one entry for each turn. */
function usageByModel(models: string[], tokens: Fields = {}): Fields {
  const turnsOf = (model: string) => models.filter((other) => other === model).length;
  const usageOf = (model: string) => ({
    ...tokens,
    contextWindow: model === unmarked(model) ? 200_000 : 1_000_000,
    costUSD: turnsOf(model) * COST_PER_TURN_USD,
  });
  return Object.fromEntries(models.map((model) => [unmarked(model), usageOf(model)]));
}

/** Claude prints a model's name without the mark of its large window. */
function unmarked(model: string): string {
  return model.replace("[1m]", "");
}

function isJoin(job: Job): boolean {
  return "message" in job && Boolean(job.message.uuid);
}
