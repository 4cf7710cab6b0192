/** The records of `muse exec --json`. A kept process's notifications are put into the same shape, and read here too. */
import { type Fields, fieldsOf, jsonOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import type { AgentEvent } from "../agent-events.ts";
import { CONTEXT_WINDOWS } from "../engine-constants.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { toolDetail } from "../tool-detail.ts";
import type { StreamReader } from "../turn/turn-reader.ts";
import { museUsageSinceNow } from "./muse-log.ts";

const TERMINAL = "run.terminal.";

export function museReader(setup: TurnSetup, sessionId: () => string): StreamReader {
  const { settings, choice } = setup;
  const { home } = setup.services.shell;
  const turnUsage = museUsageSinceNow(sessionId, { env: setup.env(), home });
  let sessionSent = false;
  let windowSent = false;
  let streamed = false;
  let gathered = "";

  function read({ stream, payload_type, payload }: Fields): AgentEvent[] {
    const { kind, id } = fieldsOf(stream);
    const namesSession = !sessionSent && kind === "session" && Boolean(id);
    sessionSent ||= namesSession;
    const events = payloadEvents(textOf(payload_type), fieldsOf(payload));
    return namesSession ? [{ kind: "session", sessionId: textOf(id) }, ...events] : events;
  }

  function payloadEvents(type: string, payload: Fields): AgentEvent[] {
    if (type.startsWith(TERMINAL))
      return endEvents(textOf(payload.terminal) || type.slice(TERMINAL.length), payload);
    if (type === "tool.result") return [...giveText(), toolEvent(payload)];
    if (type === "run.output.delta") return wordEvents(textOf(payload.text));
    if (type !== "run.model.configured" || windowSent) return [];
    windowSent = true;
    const model = textOf(payload.model_id) || choice.model;
    return [
      { kind: "context-window", model, window: choice.contextWindow || CONTEXT_WINDOWS.muse, measured: true },
    ];
  }

  function wordEvents(text: string): AgentEvent[] {
    gathered += text;
    streamed ||= text !== "";
    return text ? [{ kind: "delta", channel: "text", text }] : [];
  }

  function giveText(): AgentEvent[] {
    const text = gathered;
    gathered = "";
    return text ? [{ kind: "text", text }] : [];
  }

  function toolEvent(payload: Fields): AgentEvent {
    const name = textOf(
      fieldsOf(payload.correlation_facts).tool_name || fieldsOf(payload.edit_facts).tool_name,
    );
    const detail = toolDetail(settings.maskSecrets(inputIn(payload)), { cwd: settings.cwd, home });
    return { kind: "tool", name: name || "tool", detail };
  }

  function endEvents(state: string, { text, reason }: Fields): AgentEvent[] {
    if (!streamed) gathered = textOf(text);
    const why = textOf(reason).trim();
    const message = why ? `Muse Code stopped: ${why}` : "Muse Code ended the turn before it finished.";
    const failure: AgentEvent[] = state === "completed" ? [] : [{ kind: "error", message }];
    return [...rest(), ...failure, { kind: "done" }];
  }

  function rest(): AgentEvent[] {
    const events = giveText();
    const used = turnUsage();
    if (!used) return events;
    const { last: tokens, ...usage } = used;
    if (tokens > 0) events.push({ kind: "context", tokens });
    return [...events, { kind: "usage", ...usage, costUsd: 0 }];
  }

  return { read, rest };
}

/** Returns the function that puts one turn's notifications into the shape above. Most have no record. */
export function museRecords(): (notification: Fields) => Fields | undefined {
  /** Whether each answer of the turn has been streamed, by its item. */
  const answers = new Map<unknown, boolean>();

  function words(itemId: unknown, text: unknown): Fields | undefined {
    if (!text) return undefined;
    answers.set(itemId, true);
    return { payload_type: "run.output.delta", payload: { text } };
  }

  return ({ method, params }) => {
    const { item, itemId, field, delta, terminal, error, reason } = fieldsOf(params);
    const { kind, itemId: id, text } = fieldsOf(item);
    switch (method) {
      case "item/started":
      case "item/updated":
        if (kind === "agentMessage" && !answers.has(id)) answers.set(id, false);
        return undefined;
      case "item/delta":
        return field === "text" && answers.has(itemId) ? words(itemId, delta) : undefined;
      case "item/completed":
        if (kind === "toolCall") return { payload_type: "tool.result", payload: toolResult(fieldsOf(item)) };
        return kind === "agentMessage" && !answers.get(id) ? words(id, text) : undefined;
      case "turn/completed": {
        const why = textOf(fieldsOf(error).message).trim() || reason;
        return { payload_type: TERMINAL + textOf(terminal || "completed"), payload: { reason: why } };
      }
      default:
        return undefined;
    }
  };
}

export function modelRecord(model: string): Fields {
  return { payload_type: "run.model.configured", payload: { model_id: model } };
}

function toolResult({ tool, args, visibleOutput }: Fields): Fields {
  const {
    file_path,
    path = file_path,
    command,
  } = fieldsOf(typeof args === "string" ? parseJson(args) : args);
  const text = command ? jsonOf({ command }) : visibleOutput;
  return { correlation_facts: { tool_name: tool }, edit_facts: { path }, text };
}

/** Muse tells what a call worked on only in its result. */
function inputIn({ edit_facts, text }: Fields): Fields | undefined {
  const report = textOf(text);
  const path = fieldsOf(edit_facts).path || /^Read (?:text )?file `([^`]+)`/.exec(report)?.[1];
  if (path) return { path };
  if (!report.startsWith("{")) return undefined;
  const whole = fieldsOf(parseJson(report));
  // A long report is cut short, and then is no JSON. The command stands near its beginning.
  const inCutReport = () => parseJson(/"command":\s*("(?:[^"\\]|\\.)*")/.exec(report)?.[1] ?? "");
  const command = whole.command || whole.description || inCutReport();
  return command ? { command } : undefined;
}
