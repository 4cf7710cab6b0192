/**
 * The readers of Grok, Kimi, OpenCode and Cursor. They share one format: Grok's one-shot run prints it, and
 * `acp-records.ts` makes it of what the kept processes say. Kimi and OpenCode have one-shot formats of their own too.
 */
import { fromOpencodeResult } from "../../../common/rules/chats/agent-edit-diff.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { type Fields, fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import type { AgentEvent, EventOf } from "../agent-events.ts";
import { CONTEXT_WINDOWS } from "../engine-constants.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { toolDetail } from "../tool-detail.ts";
import type { StreamReader } from "../turn/turn-reader.ts";
import { thoughtsApart } from "./thoughts-apart.ts";

/** OpenCode's words for a call that was asked about and turned down, and for one that a rule forbids. */
const OPENCODE_REJECTED = /^The user rejected permission/;
const OPENCODE_FORBIDDEN = /^The user has specified a rule|unavailable tool/;

export function grokReader(setup: TurnSetup): StreamReader {
  const turn = new TurnStream(setup, "Grok");
  /** The turn's requests so far. They are charged when the turn is cut off, and so has no figures of its own. */
  const requests: AgentEvent[] = [];
  return {
    read(record) {
      const tokens = tokensIn(record.usage);
      const events = [...turn.window({ measured: true }), ...(turn.read(record) ?? [])];
      if (record.type === "end" && tokens.input + tokens.output === 0) return [...requests, ...events];
      if (record.type !== "usage") return events;
      requests.push({ kind: "usage", ...tokens, costUsd: 0 });
      return [...events, ...liveUsage(tokens.input - tokens.cacheRead, tokens.output)];
    },
    rest: () => [...turn.closeBlock(), ...requests],
  };
}

export function kimiReader(setup: TurnSetup): StreamReader {
  const turn = new TurnStream(setup, "Kimi");
  const withWindow = (events: AgentEvent[]) => [...turn.window({ measured: true }), ...events];
  return {
    read(record) {
      const shared = turn.read(record);
      if (shared) return withWindow(shared);
      if (record.role === "meta") return [];
      const text = [record.content, record.text].find((value) => typeof value === "string");
      if (text && (record.type === "message" || record.role === "assistant"))
        return withWindow([{ kind: "text", text }]);
      if (!["result", "system.end", "turn_completed"].includes(textOf(record.type))) return [];
      return [...turn.session(record.sessionId || record.session_id), { kind: "done" }];
    },
    rest: () => turn.closeBlock(),
  };
}

export function opencodeReader(setup: TurnSetup): StreamReader {
  const name = CLI_FACTS[setup.choice.cli].label;
  const turn = new TurnStream(setup, name);
  /** A one-shot run has nobody to ask. It turns the request down itself, and exits as if the work were done. */
  let endedOnRejection = false;

  function readOneShot(record: Fields): AgentEvent[] {
    const { type } = record;
    const part = fieldsOf(record.part);
    const text = textOf(part.text);
    if (type === "step_start") endedOnRejection = false;
    if (type === "text" && text)
      return thoughtsApart()(text, { isLast: true }).map((said) => ({
        kind: said.type === "thought" ? "thinking" : "text",
        text: textOf(said.data),
      }));
    if ((type === "reasoning" || part.type === "reasoning") && text) return [{ kind: "thinking", text }];
    if (type === "step_finish") return stepEvents(part);
    if (type === "error") {
      const error = fieldsOf(record.error);
      const data = fieldsOf(error.data);
      return [turn.error(data.message || data.errorName || error.message || record.message)];
    }
    if (type !== "tool_use" && part.type !== "tool") return [];

    const state = fieldsOf(part.state);
    const toolUseId = textOf(part.callID);
    const call = turn.tool(toolUseId, part.tool, state.input ?? part.input);
    endedOnRejection ||= OPENCODE_REJECTED.test(textOf(state.error));
    // OpenCode tells of a call only once that is over.
    return [call, { kind: "tool-ended", toolUseId }, ...turn.outcome(toolUseId, state)];
  }

  return {
    read(record) {
      const isOneShot = "part" in record || "sessionID" in record || record.type === "error";
      if (isOneShot)
        return [
          ...turn.session(record.sessionID),
          ...turn.window({ measured: false }),
          ...readOneShot(record),
        ];
      const size = numberOf(record.window);
      const window = record.type === "usage" ? turn.window({ measured: size > 0, size }) : [];
      return [...window, ...(turn.read(record) ?? [])];
    },
    rest: () => turn.closeBlock(),
    shortfall: () => (endedOnRejection ? { message: unapprovedMessage(name) } : {}),
  };
}

/** For a turn that ended because a request of its CLI was turned down without the user being asked. */
export function unapprovedMessage(name: string): string {
  return `${name} stopped before it finished: it needed an approval that could not be asked for in this turn.`;
}

/** Whether the outcome of one of OpenCode's calls says that it never ran. */
export function wasNotAllowed({ error, output, title }: Fields): boolean {
  const words = textOf(title === "Invalid Tool" ? output : error);
  return OPENCODE_REJECTED.test(words) || OPENCODE_FORBIDDEN.test(words);
}

/** One turn in the shared format. It never repeats a fragment, so fragments are gathered into the blocks that are saved. */
class TurnStream {
  readonly #setup: TurnSetup;
  readonly #name: string;
  #block?: EventOf<"text" | "thinking">;
  #windowSent = false;
  #sessionSent = "";

  constructor(setup: TurnSetup, name: string) {
    this.#setup = setup;
    this.#name = name;
  }

  /** Undefined for a record of another format. */
  read(record: Fields): AgentEvent[] | undefined {
    const id = textOf(record.toolCallId);
    switch (record.type) {
      case "thought":
        return this.#fragment("thinking", textOf(record.data));
      case "text":
        return this.#fragment("text", textOf(record.data));
      case "tool_call":
        return [...this.closeBlock(), this.tool(id, record.toolName || record.title, record.rawInput)];
      case "tool_outcome":
        return [{ kind: "tool-ended", toolUseId: id }, ...this.outcome(id, record)];
      // The CLI waits for an answer, so the words before its request are whole.
      case "pause":
        return this.closeBlock();
      case "summed-up":
        return [{ kind: "summed-up" }];
      case "usage": {
        const { input, output } = tokensIn(record.usage);
        return [...this.closeBlock(), ...contextOf(input + output)];
      }
      case "error":
        return [...this.closeBlock(), this.error(record.message || record.error)];
      case "max_turns_reached":
        return [...this.closeBlock(), ...this.#stopError("max_turns")];
      case "end":
        return [...this.closeBlock(), ...this.#end(record)];
      default:
        return undefined;
    }
  }

  /** Once in a turn. Without a `size` from the CLI it is the catalog's. */
  window({ measured, size = 0 }: { measured: boolean; size?: number }): AgentEvent[] {
    if (this.#windowSent) return [];
    this.#windowSent = true;
    const { cli, model, contextWindow } = this.#setup.choice;
    return [
      { kind: "context-window", model, window: size || contextWindow || CONTEXT_WINDOWS[cli], measured },
    ];
  }

  session(id: unknown): AgentEvent[] {
    const sessionId = textOf(id);
    if (!sessionId || sessionId === this.#sessionSent) return [];
    this.#sessionSent = sessionId;
    return [{ kind: "session", sessionId }];
  }

  tool(toolUseId: string, name: unknown, input: unknown): AgentEvent {
    const { settings, services } = this.#setup;
    const detail = toolDetail(settings.maskSecrets(input), { cwd: settings.cwd, home: services.shell.home });
    return { kind: "tool", name: textOf(name) || "tool", detail: detail === "{}" ? "" : detail, toolUseId };
  }

  /** `state` is how one of OpenCode's calls ended. */
  outcome(toolUseId: string, state: Fields): AgentEvent[] {
    if (wasNotAllowed(state)) return [{ kind: "tool-refused", toolUseId }];
    if (state.error) return [];
    const { filePath, content } = fieldsOf(state.input);
    const { exists, diff } = fieldsOf(state.metadata);
    const edit = fromOpencodeResult(this.#setup.settings.maskSecrets({ filePath, content, exists, diff }));
    return edit ? [{ kind: "tool-edit", toolUseId, edit }] : [];
  }

  error(words: unknown): AgentEvent {
    return { kind: "error", message: textOf(words) || `${this.#name} reported an error.` };
  }

  #fragment(kind: "text" | "thinking", text: string): AgentEvent[] {
    if (!text) return [];
    const finished = this.#block?.kind === kind ? [] : this.closeBlock();
    this.#block = { kind, text: (this.#block?.text ?? "") + text };
    return [...finished, { kind: "delta", channel: kind, text }];
  }

  closeBlock(): AgentEvent[] {
    const block = this.#block;
    this.#block = undefined;
    return block?.text.trim() ? [block] : [];
  }

  #end(record: Fields): AgentEvent[] {
    const tokens = tokensIn(record.usage);
    const costUsd = numberOf(record.total_cost_usd);
    const sessionCost = numberOf(record.session_cost_usd);
    const charges: AgentEvent[] = [];
    if (tokens.input + tokens.output + costUsd > 0) charges.push({ kind: "usage", ...tokens, costUsd });
    // The tokens are this turn's and this cost is the whole session's, so they can't share an event.
    if (sessionCost > 0)
      charges.push({ kind: "usage", ...tokensIn({}), costUsd: sessionCost, threadTotal: true });
    return [
      ...this.session(record.sessionId),
      ...charges,
      ...this.#stopError(record.stopReason),
      { kind: "done" },
    ];
  }

  #stopError(reason: unknown): AgentEvent[] {
    const name = this.#name;
    if (reason === "cancelled") return [this.error(`${name} cancelled the turn before it finished.`)];
    if (reason === "refusal") return [this.error(`${name} declined to answer this request.`)];
    const atLimit = reason === "max_turns" || reason === "max_turn_requests";
    return atLimit ? [this.error(`${name} stopped at its turn limit before it finished.`)] : [];
  }
}

/** The format counts cached tokens apart from the input; an event's `input` includes them. */
function tokensIn(usage: unknown) {
  const figures = fieldsOf(usage);
  const cacheRead = numberOf(figures.cache_read_input_tokens);
  const cacheWrite = numberOf(figures.cache_creation_input_tokens);
  const input = numberOf(figures.input_tokens) + cacheRead + cacheWrite;
  return { input, output: numberOf(figures.output_tokens), cacheRead, cacheWrite };
}

function stepEvents(step: Fields): AgentEvent[] {
  const tokens = fieldsOf(step.tokens);
  const cacheRead = numberOf(fieldsOf(tokens.cache).read);
  const cacheWrite = numberOf(fieldsOf(tokens.cache).write);
  const input = numberOf(tokens.input) + cacheRead + cacheWrite;
  const output = numberOf(tokens.output) + numberOf(tokens.reasoning);
  if (input + output === 0) return [];
  return [
    ...contextOf(input + output),
    ...liveUsage(input - cacheRead, output),
    { kind: "usage", input, output, cacheRead, cacheWrite, costUsd: numberOf(step.cost) },
  ];
}

function contextOf(tokens: number): AgentEvent[] {
  return tokens > 0 ? [{ kind: "context", tokens }] : [];
}

function liveUsage(input: number, output: number): AgentEvent[] {
  return input + output > 0 ? [{ kind: "usage-live", input, output }] : [];
}
