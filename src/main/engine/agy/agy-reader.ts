/** The records that agy prints, kept or not. It sends its words step by step, and repeats them only in its result. */
import { type Fields, fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import type { AgentEvent } from "../agent-events.ts";
import { CONTEXT_WINDOWS, UNNAMED_ERROR } from "../engine-constants.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { toolDetail } from "../tool-detail.ts";
import type { StreamReader } from "../turn/turn-reader.ts";
import type { OwnLimit } from "../turn/turn-result.ts";

/** A request that failed, and that agy made again by itself. */
const AGY_API_RETRY = /^\s*API error \(attempt \d+\):/;
/** The notes that wake agy's model for its background tasks, which it sometimes repeats in its answer. */
const SYSTEM_NOTE = /<SYSTEM_MESSAGE>.*?<\/SYSTEM_MESSAGE>/gis;

export const AGY_LIMIT: OwnLimit = {
  sign: /print timeout after \S+ with turn in progress/i,
  error: "Gemini stopped at its time limit before it finished.",
  message(timeoutMs, partial) {
    const limit = timeoutMs ? `${Math.max(1, Math.round(timeoutMs / 60_000))} minute` : "time";
    const warning = partial ? " The answer above may be incomplete." : "";
    return `Gemini stopped at its ${limit} limit before it finished.${warning} Send "continue" to carry on from where it stopped.`;
  },
};

export function agyReader({ settings, services }: TurnSetup): StreamReader {
  let gathered = "";
  let textStep: unknown;
  let textShown = false;

  function read(record: Fields): AgentEvent[] {
    switch (record.event) {
      case "init":
        return initEvents(record);
      case "step_update":
        return stepEvents(fieldsOf(record.step_update));
      case "tool_use":
      case "tool_call":
        return callEvents(record.name || record.tool, inputOf(record) ?? {});
      case "result":
        return resultEvents(fieldsOf(record.result));
      default:
        return [];
    }
  }

  function giveText(): AgentEvent[] {
    const text = stripAgySystem(gathered);
    gathered = "";
    textShown ||= text !== "";
    return text ? [{ kind: "text", text }] : [];
  }

  function stepEvents(step: Fields): AgentEvent[] {
    const events = requestEvents(step);
    if (step.step_type === "agent_response") return [...events, ...wordEvents(step)];
    // A call that failed is still one that the agent made.
    const ended = !step.state || step.state === "DONE" || step.state === "ERROR";
    if (!ended || !textOf(step.step_type).includes("tool")) return events;
    const info = fieldsOf(step.tool_info);
    const input = info.parameters ?? inputOf(info) ?? inputOf(step) ?? step.tool_info;
    return [...events, ...callEvents(step.tool_name || info.name, input)];
  }

  function wordEvents({ step_index: index, text_delta, state }: Fields): AgentEvent[] {
    const isNextStep = index !== undefined && textStep !== undefined && index !== textStep;
    const events = isNextStep ? giveText() : [];
    const text = textOf(text_delta);
    textStep = index;
    gathered += text;
    if (text) events.push({ kind: "delta", channel: "text", text });
    return state === "DONE" ? [...events, ...giveText()] : events;
  }

  function callEvents(name: unknown, input: unknown): AgentEvent[] {
    const detail = toolDetail(settings.maskSecrets(input), { cwd: settings.cwd, home: services.shell.home });
    return [...giveText(), { kind: "tool", name: textOf(name) || "tool", detail }];
  }

  function resultEvents({ conversation_id, response, status, error, usage }: Fields): AgentEvent[] {
    const sessionId = textOf(conversation_id);
    const events: AgentEvent[] = sessionId ? [{ kind: "session", sessionId }] : [];
    events.push(...giveText());
    const answer = stripAgySystem(textOf(response));
    if (answer && !textShown) events.push({ kind: "text", text: answer });
    if (textOf(status).toUpperCase() === "ERROR") {
      const message = textOf(error) || UNNAMED_ERROR;
      // One failed request marks the whole turn, also when its retry went through.
      const recovered = answer && AGY_API_RETRY.test(message);
      events.push(recovered ? { kind: "retry", message, recovered: true } : { kind: "error", message });
    }
    const { fresh, cacheRead, output } = tokensIn(usage);
    const total = { input: fresh + cacheRead, output, cacheRead, cacheWrite: 0, costUsd: 0 };
    return [...events, { kind: "usage", ...total, threadTotal: true }, { kind: "done" }];
  }

  return { read, rest: giveText };
}

/** agy never names its window. Without a guess the first message's length would pass for it, and every chat look full. */
function initEvents({ conversation_id, init }: Fields): AgentEvent[] {
  if (!conversation_id) return [];
  const model = textOf(fieldsOf(init).model);
  return [
    { kind: "session", sessionId: textOf(conversation_id) },
    { kind: "context-window", model, window: CONTEXT_WINDOWS.agy, measured: false },
  ];
}

/** The result adds all requests up, so only the last one says how long the conversation is. */
function requestEvents({ state, usage }: Fields): AgentEvent[] {
  const { fresh, cacheRead, output } = tokensIn(usage);
  const tokens = fresh + cacheRead + output;
  const events: AgentEvent[] = [];
  if (tokens && (!state || state === "DONE")) events.push({ kind: "context", tokens });
  if ((fresh || output) && state === "DONE") events.push({ kind: "usage-live", input: fresh, output });
  return events;
}

function tokensIn(usage: unknown) {
  const { input_tokens, cache_read_tokens, output_tokens } = fieldsOf(usage);
  return {
    fresh: numberOf(input_tokens),
    cacheRead: numberOf(cache_read_tokens),
    output: numberOf(output_tokens),
  };
}

function inputOf({ input, parameters, args }: Fields): unknown {
  return input ?? parameters ?? args;
}

function stripAgySystem(text: string): string {
  return text.replaceAll(SYSTEM_NOTE, "").trim();
}
