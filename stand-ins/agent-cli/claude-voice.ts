/** A script's actions as the records of Claude's stream-json. */
import { resolve } from "node:path";
import type { Fields } from "../../src/common/rules/loose-json.ts";
import { printRetry, refused } from "./claude-errors.ts";
import type { Flags } from "./claude-flags.ts";
import { play, print, type Voice } from "./player.ts";
import { type Action, type HelperAction, released, type ToolAction } from "./script.ts";

export interface ToolCall extends Tool {
  id: string;
}

interface Tool {
  name: string;
  input: object;
  /** What Claude tells of the result beside its text. */
  details?: object;
}

/** What a voice needs of the process it speaks for. */
export interface ClaudeProcess {
  readonly flags: Flags;
  readonly standingPrompt: string;
  newId(prefix: string): string;
  /** Adds a text to the conversation. Returns the usage, which tells the size that it has now. */
  grow(text: string): object;
  /** Notes the main agent's newest text, which the turn's result repeats. */
  said(text: string): void;
  /** Asks whether a call may run. Returns an empty text for a yes, else the words of the refusal. */
  permit(call: ToolCall, insist: boolean, signal: AbortSignal): Promise<string>;
  inBackground(task: Fields, work: (signal: AbortSignal) => Promise<void>, end: Fields): void;
  /** Returns false when Claude was given no backup model. */
  switchToBackup(): boolean;
  goDeaf(): void;
  readJoins(): Action[];
}

const HELPER_USAGE = { total_tokens: 1200, tool_uses: 1, duration_ms: 400 };
const HELPER_PREFACE = "[Subagent hand-back] The report follows:";
const HELPER_BOOKKEEPING =
  "agentId: a1\n<usage>subagent_tokens: 1200\ntool_uses: 1\nduration_ms: 400</usage>";

/**
 * The voice of the main agent. With a `parent` it is that of a subagent, which this call has started as the
 * task `taskId`.
 */
export function claudeVoice(
  claude: ClaudeProcess,
  signal: AbortSignal,
  parent: string | null = null,
  taskId = "",
): Voice {
  const isHeard = !parent || claude.flags["forward-subagent-text"];
  const isStreamed = !parent && claude.flags["include-partial-messages"];
  const tell = (record: object) => isHeard && print({ ...record, parent_tool_use_id: parent });
  const answer = (block: object, more = {}) =>
    tell({
      type: "assistant",
      message: { content: [block], usage: claude.grow(JSON.stringify(block)) },
      ...more,
    });

  function call(name: string, input: object): string {
    const id = claude.newId("toolu");
    if (parent) {
      const step = { description: `Running ${Object.values(input)[0]}`, last_tool_name: name };
      print({ type: "system", subtype: "task_progress", task_id: taskId, tool_use_id: parent, ...step });
    }
    answer({ type: "tool_use", id, name, input });
    return id;
  }

  function result(id: string, block: object, details?: object): void {
    const content = [{ type: "tool_result", tool_use_id: id, ...block }];
    tell({ type: "user", message: { role: "user", content }, tool_use_result: details });
  }

  function refuse(id: string, words: string): void {
    const content = [{ type: "tool_result", tool_use_id: id, content: words, is_error: true }];
    const why = words.includes("No such tool")
      ? { call_ended: "target_unavailable" }
      : { permission_decision: { decision: "reject" } };
    tell({ type: "user", message: { role: "user", content }, tool_result_meta: [{ id, ...why }] });
  }

  /**
   * Claude treats a subagent and a long command as tasks also in the foreground, though no list names them.
   */
  async function inForeground(task: Fields, work: () => Promise<void>, end: Fields): Promise<void> {
    print({ type: "system", subtype: "task_started", ...task, is_backgrounded: false });
    await work();
    print({ type: "system", subtype: "task_notification", ...task, ...end });
  }

  return {
    signal,
    standingPrompt: () => claude.standingPrompt,
    cutBlock: (channel, soFar) => answer({ type: channel, [channel]: soFar }, { aborted: true }),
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
      const tool = toolOf(action);
      const id = call(tool.name, tool.input);
      const refusal = await claude.permit({ ...tool, id }, action.ask ?? false, signal);
      if (refusal) {
        refuse(id, refusal);
        return false;
      }
      work();
      const { runsUntil } = action;
      if (runsUntil) {
        const task = { task_id: claude.newId("task"), tool_use_id: id, task_type: "local_bash" };
        await inForeground(task, () => released(runsUntil, signal), { status: "completed" });
      }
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
      const input = { description: helper, prompt: `Please take care of this: ${helper}` };
      const id = call("Agent", input);
      const refusal = await claude.permit({ name: "Agent", input, id }, false, signal);
      if (refusal) {
        refuse(id, refusal);
        return;
      }
      const task = {
        task_id: claude.newId("task"),
        tool_use_id: id,
        task_type: "local_agent",
        description: helper,
      };
      const work = (until: AbortSignal) => play(steps, claudeVoice(claude, until, id, task.task_id));
      const end = { status, summary, usage: HELPER_USAGE };
      if (!background) {
        await inForeground(task, () => work(signal), end);
        result(id, {
          content: [{ type: "text", text: `${HELPER_PREFACE}\n  ${summary}\n${HELPER_BOOKKEEPING}` }],
        });
        return;
      }
      claude.inBackground(task, work, end);
      const receipt = `Async agent launched successfully.\nagentId: ${task.task_id}`;
      result(id, { content: [{ type: "text", text: receipt }] }, { isAsync: true, agentId: task.task_id });
    },

    retry: () => printRetry("overloaded", 529, 1, 10),
    fallBack: () => claude.switchToBackup(),
    refuse: (refusal) => refused(refusal, () => claude.switchToBackup()),
  };
}

function toolOf(action: ToolAction): Tool {
  if ("tool" in action) return { name: action.tool, input: action.input };
  if ("run" in action) {
    return { name: "Bash", input: { command: action.run, description: action.description } };
  }
  if ("write" in action) {
    const { content } = action;
    const filePath = resolve(action.write);
    const details = { type: "create", filePath, content };
    return { name: "Write", input: { file_path: filePath, content }, details };
  }
  const filePath = resolve(action.edit);
  const signed = (sign: string, text: string) => text.split("\n").map((line) => sign + line);
  const hunk = { oldStart: 1, newStart: 1, lines: [...signed("-", action.old), ...signed("+", action.new)] };
  return {
    name: "Edit",
    input: { file_path: filePath, old_string: action.old, new_string: action.new },
    details: { filePath, structuredPatch: [hunk] },
  };
}
