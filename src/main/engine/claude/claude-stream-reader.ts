/** One record of Claude's stream-json as events. It keeps nothing between records and never fails on odd input. */
import { fromClaudeResult } from "../../../common/rules/chats/agent-edit-diff.ts";
import {
  type Fields,
  fieldsOf,
  isFields,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import type { AgentEvent, EventOf } from "../agent-events.ts";
import type { MaskSecrets } from "../agent-options.ts";
import { CONTEXT_WINDOWS, UNNAMED_ERROR } from "../engine-constants.ts";
import { type Folders, readSubagentUsage, toolDetail } from "../tool-detail.ts";
import { doneByCommand } from "./claude-protocol.ts";
import { claudeRateLimitText, claudeRetryText } from "./claude-texts.ts";

interface ReadOptions extends Folders {
  /** The model that the turn asked for. */
  model?: string;
  now?: () => number;
  maskSecrets?: MaskSecrets;
}

/** What follows these words is an internal id and a transcript's path, which are never shown. */
const LAUNCH_RECEIPT = /^Async agent launched successfully\b/;
const BACKGROUND_COMMAND = /^Command running in background with ID:/i;
const LARGE_WINDOW_MARK = /\[1m\]/i;
const LARGE_WINDOW = 1_000_000;
const ASKED_TO_MAX = 1000;

export function readClaudeEvent(given: unknown, options: ReadOptions = {}): AgentEvent[] {
  const record = fieldsOf(given);
  if (record.type === "system") return systemEvents(record, options);
  if (record.type === "conversation_reset") return summedUpEvents(record);
  if (record.type === "rate_limit_event") return limitEvents(fieldsOf(record.rate_limit_info), options);
  if (record.parent_tool_use_id) return subagentEvents(record, options);
  if (record.type === "stream_event") return liveEvents(fieldsOf(record.event));
  if (record.type === "user") return toolResultEvents(record, options);
  if (record.type === "assistant") return answerEvents(record, options);
  if (record.type === "result") return closingEvents(record, options.model ?? "");
  return [];
}

/** The content of one tool result, without the bookkeeping that Claude adds to a subagent's answer. */
function resultText(content: unknown): Pick<EventOf<"tool-result">, "text" | "usage" | "launched"> {
  if (typeof content === "string") {
    const launched = LAUNCH_RECEIPT.test(content.trimStart());
    return { text: launched ? "" : content.trim(), usage: null, launched };
  }
  const answer: string[] = [];
  let usage = null;
  let launched = false;
  for (const text of textsIn(content)) {
    if (text.trimStart().startsWith("agentId:")) usage = readSubagentUsage(text) ?? usage;
    else if (LAUNCH_RECEIPT.test(text.trimStart())) launched = true;
    else answer.push(text);
  }
  return { text: answer.join("\n").trim(), usage, launched };
}

function systemEvents(record: Fields, { model: asked = "" }: ReadOptions): AgentEvent[] {
  const task = { agentId: textOf(record.task_id), toolUseId: textOf(record.tool_use_id) };
  switch (record.subtype) {
    case "init":
      return [...sessionEvents(record), ...assumedWindow(textOf(record.model), asked)];
    case "notification": {
      const text = textOf(record.text);
      return /fast mode/i.test(text) ? [{ kind: "fast-notice", text }] : [];
    }
    case "api_retry":
      return [{ kind: "retry", message: claudeRetryText(record) }];
    case "model_fallback":
      return [
        {
          kind: "model-fallback",
          asked: textOf(record.original_model) || asked,
          model: textOf(record.fallback_model),
          trigger: textOf(record.trigger),
          text: textOf(record.content),
        },
      ];
    case "compact_boundary":
      return summedUpEvents(record);
    case "informational":
      return turnedAwayEvents(record);
    case "task_started": {
      const background = record.is_backgrounded === true;
      return [{ kind: "agent-task", ...task, name: textOf(record.description), background }];
    }
    case "task_notification": {
      const spent = fieldsOf(record.usage);
      const usage = {
        tokens: numberOf(spent.total_tokens),
        tools: numberOf(spent.tool_uses),
        durationMs: numberOf(spent.duration_ms),
      };
      return [
        { kind: "agent-result", ...task, status: textOf(record.status), text: textOf(record.summary), usage },
      ];
    }
    // The list of background tasks is ignored too: it is empty one record before the last agent's answer.
    default:
      return [];
  }
}

/** A thread that was cleared lacks as much as one that was summed up. */
function summedUpEvents(record: Fields): AgentEvent[] {
  const text = doneByCommand(record);
  return [{ kind: "summed-up" }, ...(text ? [{ kind: "text" as const, text }] : [])];
}

/** A hook of the user's has kept a message from Claude. What was told with it is told again: Claude has mostly forgotten both. */
function turnedAwayEvents({ prevent_continuation, prompt_submit_outcome }: Fields): AgentEvent[] {
  if (prevent_continuation !== true) return [];
  const reason = textOf(fieldsOf(prompt_submit_outcome).reason).trim() || "It gave no reason.";
  return [{ kind: "summed-up" }, { kind: "text", text: `A hook turned this message away: ${reason}` }];
}

function sessionEvents(record: Fields): AgentEvent[] {
  return record.session_id ? [{ kind: "session", sessionId: textOf(record.session_id) }] : [];
}

function assumedWindow(model: string, asked: string): AgentEvent[] {
  // Newer versions print the model without its context-window suffix, even when the turn asked for it.
  const large = LARGE_WINDOW_MARK.test(model) || LARGE_WINDOW_MARK.test(asked);
  const window = large ? LARGE_WINDOW : CONTEXT_WINDOWS.claude;
  return model ? [{ kind: "context-window", model, window, measured: false }] : [];
}

function limitEvents(info: Fields, { now = Date.now }: ReadOptions): AgentEvent[] {
  const { status } = info;
  if (status !== "rejected" && status !== "allowed_warning") return [];
  const message = claudeRateLimitText(info, now());
  return [{ kind: "rate-limit", status, message, resetsAt: numberOf(info.resetsAt) }];
}

/** Never `text` or `delta`: several agents run at once, and in the main answer nothing would tell them apart. */
function subagentEvents(record: Fields, options: ReadOptions): AgentEvent[] {
  const step = { kind: "agent-delta", agentId: textOf(record.parent_tool_use_id) } as const;
  return blocksOf(record).flatMap((block): AgentEvent[] => {
    if (block.type === "text" && block.text) return [{ ...step, text: textOf(block.text) }];
    if (block.type !== "tool_use") return [];
    const detail = toolDetail(masked(block.input, options), options);
    return [{ ...step, tool: textOf(block.name) || "tool", detail }];
  });
}

function liveEvents(event: Fields): AgentEvent[] {
  // A request's true usage comes only here; its `assistant` records repeat the placeholder it began with.
  if (event.type === "message_delta") {
    const { fresh, cacheWrite, output } = tokensIn(event.usage);
    const input = fresh + cacheWrite;
    return input > 0 || output > 0 ? [{ kind: "usage-live", input, output }] : [];
  }
  if (event.type !== "content_block_delta") return [];
  const { type, text, thinking } = fieldsOf(event.delta);
  if (type === "text_delta" && text) return [{ kind: "delta", channel: "text", text: textOf(text) }];
  if (type === "thinking_delta" && thinking)
    return [{ kind: "delta", channel: "thinking", text: textOf(thinking) }];
  return [];
}

function toolResultEvents(record: Fields, options: ReadOptions): AgentEvent[] {
  const results = blocksOf(record).filter((block) => block.type === "tool_result");
  // A record has one `tool_use_result`, and among several results nothing says whose it is.
  const edit = results.length === 1 && fromClaudeResult(masked(record.tool_use_result, options));
  const inBackground = Boolean(fieldsOf(record.tool_use_result).backgroundTaskId);
  return results.flatMap((block): AgentEvent[] => {
    const toolUseId = textOf(block.tool_use_id);
    const result = resultText(block.content);
    const launched = result.launched || inBackground || BACKGROUND_COMMAND.test(result.text);
    const answer: AgentEvent = { kind: "tool-result", toolUseId, ...result, launched };
    if (wasRefused(record, toolUseId)) return [{ kind: "tool-refused", toolUseId }, answer];
    return edit ? [{ kind: "tool-edit", toolUseId, edit }, answer] : [answer];
  });
}

/** `is_error` doesn't tell: a command that ran and failed has it too. */
function wasRefused(record: Fields, toolUseId: string): boolean {
  const facts = recordsOf(record.tool_result_meta).find(({ id }) => id === toolUseId);
  return (
    fieldsOf(facts?.permission_decision).decision === "reject" || facts?.call_ended === "target_unavailable"
  );
}

function answerEvents(record: Fields, options: ReadOptions): AgentEvent[] {
  const { content, usage } = fieldsOf(record.message);
  if (!Array.isArray(content)) return [];
  if (record.error || record.isApiErrorMessage === true || record.is_api_error_message === true) {
    const message = textsIn(content).join("\n") || textOf(record.error || UNNAMED_ERROR);
    // Claude has left out a picture that its service refused, and goes on.
    if (record.api_error === "media_removed") return [{ kind: "note", text: message }];
    return [{ kind: "error", message, ...(record.error === "authentication_failed" && { signedOut: true }) }];
  }
  const events = recordsOf(content).flatMap((block) => blockEvents(block, options));
  if (!usage) return events;
  const speed = textOf(fieldsOf(usage).speed);
  if (speed) events.push({ kind: "speed", speed });
  // One request's size is the conversation's length. The closing totals add up all requests of the turn.
  events.push({ kind: "context", tokens: tokensIn(usage).input });
  return events;
}

function blockEvents(block: Fields, options: ReadOptions): AgentEvent[] {
  if (block.type === "text" && block.text) return [{ kind: "text", text: textOf(block.text) }];
  if (block.type === "thinking" && block.thinking)
    return [{ kind: "thinking", text: textOf(block.thinking) }];
  if (block.type !== "tool_use") return [];
  const id = textOf(block.id);
  const input = masked(block.input, options);
  if (block.name === "Agent") {
    const { description, prompt } = fieldsOf(input);
    const askedTo = textOf(prompt).slice(0, ASKED_TO_MAX);
    return [{ kind: "agent-start", agentId: id, name: textOf(description) || "agent", askedTo }];
  }
  const detail = toolDetail(input, options);
  return [{ kind: "tool", name: textOf(block.name) || "tool", detail, ...(id && { toolUseId: id }) }];
}

/** `usage` is a request's, or a whole turn's. */
export function usageEvent(usage: unknown, costUsd = 0): EventOf<"usage"> {
  const { fresh: _, ...tokens } = tokensIn(usage);
  return { kind: "usage", ...tokens, costUsd };
}

function closingEvents(record: Fields, asked: string): AgentEvent[] {
  const { models, usage } = spentInTurn(record);
  return [
    ...sessionEvents(record),
    ...measuredWindow(models),
    ...(record.is_error ? [] : fallbackEvents(Object.keys(models), asked)),
    usage,
    ...errorsIn(record).map((message): AgentEvent => ({ kind: "error", message })),
    { kind: "done" },
  ];
}

/**
 * `usage` leaves out what subagents used, and `modelUsage` and `total_cost_usd` cover the whole session, across resumes.
 * Only an older Claude has nothing else.
 */
function spentInTurn(result: Fields): { models: Fields; usage: EventOf<"usage"> } {
  const models = result.model_usage_since_last_result;
  if (!isFields(models)) {
    const usage = usageEvent(result.usage, numberOf(result.total_cost_usd));
    return { models: fieldsOf(result.modelUsage), usage };
  }
  const sum = (figure: string) =>
    Object.values(models).reduce<number>((total, entry) => total + numberOf(fieldsOf(entry)[figure]), 0);
  const [cacheRead, cacheWrite] = [sum("cacheReadInputTokens"), sum("cacheCreationInputTokens")];
  const input = sum("inputTokens") + cacheRead + cacheWrite;
  const usage = { input, output: sum("outputTokens"), cacheRead, cacheWrite, costUsd: sum("costUSD") };
  return { models, usage: { kind: "usage", ...usage } };
}

function measuredWindow(models: Fields): AgentEvent[] {
  const [largest] = Object.entries(models)
    .map(([model, entry]) => ({ model, window: numberOf(fieldsOf(entry).contextWindow) }))
    .sort((one, other) => other.window - one.window);
  return largest && largest.window > 0 ? [{ kind: "context-window", ...largest, measured: true }] : [];
}

function fallbackEvents(used: string[], asked: string): AgentEvent[] {
  const wanted = asked.replace(LARGE_WINDOW_MARK, "").toLowerCase();
  const [model] = used;
  // The names are compared by substring, so that an alias such as "opus" is not taken for a switch.
  if (!wanted || !model || used.some((name) => name.toLowerCase().includes(wanted))) return [];
  return [{ kind: "model-fallback", asked, model }];
}

function errorsIn(result: Fields): string[] {
  if (result.is_error !== true) return [];
  const listed = listOf(result.errors).filter((error) => typeof error === "string" && error.trim());
  // Beside a list of errors, `result` may be the last words of the answer.
  return listed.length > 0 ? listed.map(textOf) : [textOf(result.result).trim() || UNNAMED_ERROR];
}

function tokensIn(given: unknown) {
  const usage = fieldsOf(given);
  const fresh = numberOf(usage.input_tokens);
  const cacheWrite = numberOf(usage.cache_creation_input_tokens);
  const cacheRead = numberOf(usage.cache_read_input_tokens);
  return {
    fresh,
    cacheWrite,
    cacheRead,
    input: fresh + cacheWrite + cacheRead,
    output: numberOf(usage.output_tokens),
  };
}

function masked(value: unknown, { maskSecrets }: ReadOptions): unknown {
  return maskSecrets ? maskSecrets(value) : value;
}

function blocksOf(record: Fields): Fields[] {
  return recordsOf(fieldsOf(record.message).content);
}

function textsIn(content: unknown): string[] {
  return recordsOf(content)
    .filter((block) => block.type === "text" && block.text)
    .map((block) => textOf(block.text));
}
