/** A script's actions as the records of Claude's stream-json. */
import { resolve } from "node:path";
import type { Fields } from "../../src/rules/loose-json.ts";
import type { Flags } from "./claude-flags.ts";
import { play, print, type Voice } from "./player.ts";
import type { Action, HelperAction, ToolAction } from "./script.ts";

export interface ToolCall {
  name: string;
  input: object;
  /** At the level "ask" it needs a yes. */
  guarded: boolean;
  /** What Claude tells of the result beside its text. */
  details?: object;
}

/** What a voice needs of the process it speaks for. */
export interface ClaudeProcess {
  readonly flags: Flags;
  newId(prefix: string): string;
  /** The size of the conversation, which grows by what is said. */
  grow(text: string): object;
  /** The main agent's newest text, which the turn's result repeats. */
  said(text: string): void;
  /** Empty for a yes, else the words of the refusal. */
  permit(call: ToolCall, insist: boolean, signal: AbortSignal): Promise<string>;
  inBackground(task: Fields, work: (signal: AbortSignal) => Promise<void>, end: Fields): void;
  goDeaf(): void;
  readJoins(): Action[];
}

const HELPER_USAGE = { total_tokens: 1200, tool_uses: 1, duration_ms: 400 };
const HELPER_BOOKKEEPING =
  "agentId: a1\n<usage>subagent_tokens: 1200\ntool_uses: 1\nduration_ms: 400</usage>";

/** With a `parent` it is a subagent's, started by that call. */
export function claudeVoice(claude: ClaudeProcess, signal: AbortSignal, parent: string | null = null): Voice {
  const isHeard = !parent || claude.flags["forward-subagent-text"];
  const isStreamed = !parent && claude.flags["include-partial-messages"];
  const tell = (record: object) => isHeard && print({ ...record, parent_tool_use_id: parent });
  const answer = (block: object) =>
    tell({ type: "assistant", message: { content: [block], usage: claude.grow(JSON.stringify(block)) } });

  function call(name: string, input: object): string {
    const id = claude.newId("toolu");
    answer({ type: "tool_use", id, name, input });
    return id;
  }

  function result(id: string, block: object, details?: object): void {
    const content = [{ type: "tool_result", tool_use_id: id, ...block }];
    tell({ type: "user", message: { role: "user", content }, tool_use_result: details });
  }

  return {
    signal,
    goDeaf: () => claude.goDeaf(),
    readJoins: () => (parent ? [] : claude.readJoins()),
    block(channel, whole) {
      answer({ type: channel, [channel]: whole });
      if (!parent && channel === "text") claude.said(whole);
    },
    fragment(channel, piece) {
      const delta = { type: `${channel}_delta`, [channel]: piece };
      if (isStreamed) tell({ type: "stream_event", event: { type: "content_block_delta", index: 0, delta } });
    },

    async useTool(action, work) {
      const tool = toolCall(action);
      const id = call(tool.name, tool.input);
      const refusal = await claude.permit(tool, action.ask ?? false, signal);
      if (refusal) {
        result(id, { content: refusal, is_error: true });
        return false;
      }
      work();
      result(id, { content: action.output ?? "Done." }, tool.details);
      return true;
    },

    async runHelper({
      helper,
      steps = [],
      answer: summary = "Done.",
      background,
      status = "completed",
    }: HelperAction) {
      const id = call("Agent", { description: helper, prompt: `Please take care of this: ${helper}` });
      const work = (until: AbortSignal) => play(steps, claudeVoice(claude, until, id));
      if (!background) {
        await work(signal);
        result(id, { content: [summary, HELPER_BOOKKEEPING].map((text) => ({ type: "text", text })) });
        return;
      }
      const task = {
        task_id: claude.newId("task"),
        tool_use_id: id,
        task_type: "local_agent",
        description: helper,
      };
      claude.inBackground(task, work, { status, summary, usage: HELPER_USAGE });
      const receipt = `Async agent launched successfully.\nagentId: ${task.task_id}`;
      result(id, { content: [{ type: "text", text: receipt }] }, { isAsync: true, agentId: task.task_id });
    },

    retry() {
      const waiting = { error: "overloaded", retry_delay_ms: 1000, attempt: 1, max_retries: 10 };
      print({ type: "system", subtype: "api_retry", ...waiting });
    },

    limit() {
      const resetsAt = Math.round(Date.now() / 1000) + 3600;
      print({
        type: "rate_limit_event",
        rate_limit_info: { status: "rejected", rateLimitType: "five_hour", resetsAt },
      });
      return "You've hit your usage limit · resets in 1 hour";
    },
  };
}

function toolCall(action: ToolAction): ToolCall {
  if ("tool" in action) return { name: action.tool, input: action.input, guarded: false };
  if ("run" in action) {
    return { name: "Bash", input: { command: action.run, description: action.description }, guarded: true };
  }
  if ("write" in action) {
    const { content } = action;
    const filePath = resolve(action.write);
    const details = { type: "create", filePath, content };
    return { name: "Write", input: { file_path: filePath, content }, guarded: true, details };
  }
  const filePath = resolve(action.edit);
  const signed = (sign: string, text: string) => text.split("\n").map((line) => sign + line);
  const hunk = { oldStart: 1, newStart: 1, lines: [...signed("-", action.old), ...signed("+", action.new)] };
  return {
    name: "Edit",
    input: { file_path: filePath, old_string: action.old, new_string: action.new },
    guarded: true,
    details: { filePath, structuredPatch: [hunk] },
  };
}
