/** What a kept process says, as records of the format that `acp-readers.ts` reads. */
import { type Fields, fieldsOf, numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { wasNotAllowed } from "./acp-readers.ts";
import { thoughtsApart } from "./thoughts-apart.ts";

/** Makes records of what a process says in one turn. */
export interface AcpRecords {
  of(notification: Fields): Fields[];
  /** Called before the card for this call is shown, so that its words and its row stand above it. */
  beforeAsking?(toolCall: Fields): Fields[];
  /** What was held back and is to be read after all, at the turn's end. */
  rest?(): Fields[];
  /** The figures of the closing record, from the answer to the prompt and what came before it. */
  figures(answer: Fields): Fields;
}

const GROK_NOTIFICATION = "_x.ai/session_notification";
const GROK_TOOL_META = "x.ai/tool";
const TICKS_PER_USD = 1e10;

const TURN_OPENERS: readonly unknown[] = ["agent_message_chunk", "agent_thought_chunk", "tool_call"];

const SUMMARY_HEADINGS = [
  "## Objective",
  "## Important Details",
  "## Work State",
  "## Next Move",
  "## Relevant Files",
] as const;

/** The names by which the conversation knows a call of each kind. */
const KIND_NAMES = new Map([
  ["execute", "shell"],
  ["fetch", "webfetch"],
  ["search", "grep"],
  ...["read", "edit", "delete", "move"].map((kind): [string, string] => [kind, kind]),
]);

/** Empty for any other message. */
export function sessionUpdateIn({ method, params }: Fields): Fields {
  return method === "session/update" ? fieldsOf(fieldsOf(params).update) : {};
}

export function grokUpdateIn({ method, params }: Fields): Fields {
  return method === GROK_NOTIFICATION ? fieldsOf(fieldsOf(params).update) : {};
}

export function acpStartsTurn(notification: Fields): boolean {
  return TURN_OPENERS.includes(sessionUpdateIn(notification).sessionUpdate);
}

export function grokRecords(): AcpRecords {
  let turnUsage: Fields = {};
  return {
    of(notification) {
      const { sessionUpdate, usage } = grokUpdateIn(notification);
      if (usage && sessionUpdate === "response_completed") return [{ type: "usage", usage }];
      if (usage && sessionUpdate === "turn_completed") turnUsage = fieldsOf(usage);
      const update = sessionUpdateIn(notification);
      if (update.sessionUpdate !== "tool_call") return [...chunkIn(update), ...callEnd(update)];
      return [toolCall(update, fieldsOf(fieldsOf(update._meta)[GROK_TOOL_META]).name || update.title)];
    },
    figures() {
      const cacheRead = numberOf(turnUsage.cachedReadTokens);
      const cacheWrite = numberOf(turnUsage.cacheCreationTokens);
      const usage = {
        // Here Grok counts the cached tokens into the input, and in its one-shot run it doesn't.
        input_tokens: Math.max(0, numberOf(turnUsage.inputTokens) - cacheRead - cacheWrite),
        output_tokens: turnUsage.outputTokens,
        cache_read_input_tokens: cacheRead,
        cache_creation_input_tokens: cacheWrite,
      };
      return { usage, total_cost_usd: numberOf(turnUsage.costUsdTicks) / TICKS_PER_USD };
    },
  };
}

/** Kimi tells only how long the conversation is, and no tokens of a turn. */
export function kimiRecords(): AcpRecords {
  return {
    of(notification) {
      const update = sessionUpdateIn(notification);
      if (update.sessionUpdate === "tool_call") return [toolCall(update, update.title || update.kind)];
      if (update.sessionUpdate === "usage_update") return contextIn(update);
      return [...chunkIn(update), ...callEnd(update)];
    },
    figures: () => ({}),
  };
}

/**
 * Reads the records of OpenCode and Cursor. A call is announced before its input is known, and changes its title on the
 * way. It gets one row, as soon as it says what it acts on, or else when it ends.
 */
export function opencodeRecords(): AcpRecords {
  const calls = new Map<string, { name: string; shown: boolean; input: Fields }>();
  let sessionCost = 0;
  const texts = opencodeTexts();

  function follow(update: Fields, { now = false } = {}): Fields[] {
    const toolCallId = textOf(update.toolCallId);
    const call = calls.get(toolCallId) ?? { name: nameOf(update), shown: false, input: {} };
    if (toolCallId) calls.set(toolCallId, call);
    const { cwd: _, ...input } = fieldsOf(update.rawInput);
    const hasInput = Object.keys(input).length > 0;
    call.input = { ...call.input, ...input };
    const outcome = { ...fieldsOf(update.rawOutput), input: call.input, title: update.title };
    const ending = callEnd(update).map((end) => ({ ...outcome, ...end }));
    if (call.shown || !(hasInput || ending.length > 0 || now)) return ending;

    call.shown = true;
    const path = update.kind === "edit" || !hasInput ? recordsOf(update.locations)[0]?.path : undefined;
    const rawInput =
      hasInput || path ? { path, ...input } : { title: wasNotAllowed(outcome) ? undefined : update.title };
    return [toolCall({ toolCallId, rawInput }, call.name), ...ending];
  }

  return {
    of(notification) {
      const update = sessionUpdateIn(notification);
      if (update.sessionUpdate === "agent_message_chunk") return texts.of(update);
      if (update.sessionUpdate === "tool_call" || update.sessionUpdate === "tool_call_update")
        return [...texts.rest(), ...follow(update)];
      if (update.sessionUpdate !== "usage_update") return chunkIn(update);
      sessionCost = Math.max(sessionCost, numberOf(fieldsOf(update.cost).amount));
      return contextIn(update);
    },
    rest: texts.rest,
    beforeAsking: (call) => (calls.has(textOf(call.toolCallId)) ? follow(call, { now: true }) : []),
    figures(answer) {
      const figures = fieldsOf(answer.usage);
      const usage = {
        input_tokens: figures.inputTokens,
        output_tokens: numberOf(figures.outputTokens) + numberOf(figures.thoughtTokens),
        cache_read_input_tokens: figures.cachedReadTokens,
        cache_creation_input_tokens: figures.cachedWriteTokens,
      };
      // The session's cost leaves out its subagents'.
      return { usage, total_cost_usd: figures.subagentsCost, session_cost_usd: sessionCost };
    },
  };
}

/**
 * The records of OpenCode's messages, each of which stands by itself. When its memory is full, OpenCode also
 * sums the chat up in a message, for its own use. Only the headings tell such a summary from an answer. So a
 * message that begins with the first heading is held back until it is whole.
 */
function opencodeTexts() {
  let messageId: unknown;
  let apart = thoughtsApart();
  let held = "";
  let isHolding = false;

  function rest(): Fields[] {
    const unread = apart("", { isLast: true });
    const isSummary = SUMMARY_HEADINGS.every((heading) => `\n${held}\n`.includes(`\n${heading}\n`));
    const kept = isSummary ? [{ type: "summed-up" }] : held ? [{ type: "text", data: held }] : [];
    held = "";
    isHolding = false;
    return [...kept, ...unread];
  }

  return {
    rest,
    of(update: Fields): Fields[] {
      const begun: Fields[] = update.messageId === messageId ? [] : [...rest(), { type: "pause" }];
      if (begun.length > 0) {
        isHolding = true;
        apart = thoughtsApart();
      }
      messageId = update.messageId;
      const chunks = chunkIn(update).flatMap(({ data }) => apart(textOf(data)));
      if (!isHolding) return [...begun, ...chunks];
      const { thought = [], text = [] } = Object.groupBy(chunks, ({ type }) => textOf(type));
      held += text.map(({ data }) => data).join("");
      const [first] = SUMMARY_HEADINGS;
      const maybeSummary = held.startsWith(first) || first.startsWith(held);
      return [...begun, ...thought, ...(maybeSummary ? [] : rest())];
    },
  };
}

/** A title of one word is the tool's own name. A longer one describes this one call. */
function nameOf({ title, kind }: Fields): string {
  const named = textOf(title);
  return /^[\w-]+$/.test(named) ? named : (KIND_NAMES.get(textOf(kind)) ?? (named || textOf(kind)));
}

function chunkIn({ sessionUpdate, content, text }: Fields): Fields[] {
  const data = fieldsOf(content).text ?? text;
  if (typeof data !== "string") return [];
  if (sessionUpdate === "agent_thought_chunk") return [{ type: "thought", data }];
  return sessionUpdate === "agent_message_chunk" ? [{ type: "text", data }] : [];
}

function toolCall({ toolCallId, rawInput }: Fields, toolName: unknown): Fields {
  return { type: "tool_call", toolCallId, toolName, rawInput };
}

function callEnd({ toolCallId, status }: Fields): Fields[] {
  return status === "completed" || status === "failed" ? [{ type: "tool_outcome", toolCallId }] : [];
}

function contextIn({ used, size }: Fields): Fields[] {
  return numberOf(used) > 0 ? [{ type: "usage", usage: { input_tokens: used }, window: size }] : [];
}
