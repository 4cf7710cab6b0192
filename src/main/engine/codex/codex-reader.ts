/** The records of `codex exec`. A kept process's items are put into the same shape, and read here too. */

import { fromCodexChanges } from "../../../common/rules/chats/agent-edit-diff.ts";
import {
  type Fields,
  fieldsOf,
  isFields,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { lineForShell } from "../../../common/rules/rights/shell-commands.ts";
import { codexSessionsDir } from "../../base/cli-logs/session-logs.ts";
import type { AgentEvent } from "../agent-events.ts";
import type { MaskSecrets } from "../agent-options.ts";
import { UNNAMED_ERROR } from "../engine-constants.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { type Folders, shortenPath, toolDetail } from "../tool-detail.ts";
import type { StreamReader } from "../turn/turn-reader.ts";
import { refusalOfLimits } from "./codex-access.ts";
import { watchCodexUsage } from "./codex-log.ts";

interface CodexOptions extends Folders {
  maskSecrets?: MaskSecrets;
}

/** Codex runs every command through a shell, and reports the whole line. */
const SHELL_CALL = /^(?:\S*\/)?(?:ba|z)?sh -l?c (?:'([^']*)'|"([^"\\]*)"|([^\s'"\\]+))$/;

export function codexReader(setup: TurnSetup): StreamReader {
  const { settings, services } = setup;
  const { home } = services.shell;
  const options = { cwd: settings.cwd, home, maskSecrets: settings.maskSecrets };
  const announced = new Set<string>();
  return {
    read: (record) => readCodexEvent(record, options, announced),
    shortfall: (stderr) => ({ message: refusalOfLimits(stderr) }),
    // A one-shot run prints no figure before its end.
    follow: ({ sessionId: threadId, emit: onUsage }) =>
      watchCodexUsage({
        clock: services.clock,
        sessionsRoot: codexSessionsDir(setup.env(), home),
        threadId,
        onUsage,
      }),
  };
}

/** `announced` holds the calls of this turn that have their row. */
export function readCodexEvent(outer: Fields, options: CodexOptions, announced: Set<string>): AgentEvent[] {
  const record = isFields(outer.payload) && outer.payload.type ? outer.payload : outer;
  switch (textOf(record.type).replace("_", ".")) {
    case "thread.started": {
      const sessionId = textOf(record.thread_id || outer.thread_id);
      return sessionId ? [{ kind: "session", sessionId }] : [];
    }
    // A command may run for minutes, or be stopped and never complete, so a call gets its row when it begins.
    case "item.started":
      return fieldsOf(record.item).id ? callEvents(fieldsOf(record.item), options, announced) : [];
    case "item.completed":
      return completedEvents(fieldsOf(record.item), options, announced);
    case "turn.completed":
      return [threadUsage(fieldsOf(record.usage)), { kind: "done" }];
    case "error":
    case "turn.failed": {
      const said = [record, outer].flatMap(({ error, message }) => [fieldsOf(error).message, message]);
      const message = codexErrorWords(textOf(said.find(Boolean)).trim()) || UNNAMED_ERROR;
      const goesOn = record.type === "error" && /^reconnecting\.\.\./i.test(message);
      return goesOn ? [{ kind: "retry", message }] : [{ kind: "error", message }, { kind: "done" }];
    }
    default:
      return [];
  }
}

const PLAIN_WORDS: [said: RegExp, instead: string][] = [
  // Codex advises to start a new thread, which only its terminal has.
  [
    /ran out of room in the model's context window/i,
    "The conversation is too long for this model. Send your message again, or choose another model.",
  ],
  // Only these causes, because other messages that begin like this tell of a limit.
  [
    /^stream disconnected before completion: (?:transport error|error sending request|stream closed|idle timeout)/i,
    "The connection to Codex's service broke off. Send your message again.",
  ],
];

export function codexErrorWords(message: string): string {
  return PLAIN_WORDS.find(([said]) => said.test(message))?.[1] ?? message;
}

/** The items of a kept process differ only in reasoning, whose summary is a list. */
export function codexServerItem(item: Fields): Fields {
  if (item.type !== "reasoning") return item;
  const parts = listOf(item.summary).map((part) => textOf(isFields(part) ? part.text : part));
  return { type: "reasoning", id: item.id, text: parts.filter(Boolean).join("\n\n") };
}

function completedEvents(item: Fields, options: CodexOptions, announced: Set<string>): AgentEvent[] {
  const parts = recordsOf(item.content).map((part) => textOf(part.text));
  const text = textOf(item.text) || parts.join("");
  const type = typeOf(item);
  if (type === "agentmessage") {
    const phase = (["commentary", "final_answer"] as const).find((known) => known === item.phase);
    return text ? [{ kind: "text", text, ...(phase && { phase }) }] : [];
  }
  if (type === "reasoning") {
    const thought = textOf(item.summary_text) || text;
    return thought ? [{ kind: "thinking", text: thought }] : [];
  }

  const toolUseId = textOf(item.id);
  const events = callEvents(item, options, announced);
  if (announced.has(toolUseId)) events.push({ kind: "tool-ended", toolUseId });
  if (item.status === "declined") events.push({ kind: "tool-refused", toolUseId });
  else if (type === "filechange" && item.status !== "failed") {
    const edit = fromCodexChanges(options.maskSecrets?.(item.changes) ?? item.changes);
    if (edit) events.push({ kind: "tool-edit", toolUseId, edit });
  }
  return events;
}

function callEvents(item: Fields, options: CodexOptions, announced: Set<string>): AgentEvent[] {
  const toolUseId = textOf(item.id);
  const call = !announced.has(toolUseId) && callIn(item, options);
  if (!call) return [];
  if (toolUseId) announced.add(toolUseId);
  return [{ kind: "tool", ...call, toolUseId }];
}

function callIn(item: Fields, options: CodexOptions): { name: string; detail: string } | undefined {
  const detailOf = (input: unknown) => toolDetail(options.maskSecrets?.(input) ?? input, options);
  switch (typeOf(item)) {
    case "commandexecution": {
      const line = textOf(item.command);
      const inner = SHELL_CALL.exec(line)?.slice(1).find(Boolean) ?? lineForShell(line);
      return { name: "shell", detail: detailOf(item.command ? { command: inner || item.command } : item) };
    }
    case "filechange": {
      const paths = recordsOf(item.changes).map(({ path }) => shortenPath(path, options));
      const [path = item.path, ...others] = paths;
      return { name: "edit", detail: detailOf({ path, description: others.join(", ") }) };
    }
    case "websearch": {
      // A search may begin before it is known what it looks for.
      const { url } = fieldsOf(item.action);
      const sought = item.query ? { query: item.query } : url ? { url } : undefined;
      return sought && { name: "WebSearch", detail: detailOf(sought) };
    }
    case "mcptoolcall":
    case "customtoolcall":
      return {
        name: textOf(item.tool || item.name) || "mcp",
        detail: detailOf(item.input || item.arguments || item.args),
      };
    default:
      return undefined;
  }
}

function typeOf(item: Fields): string {
  return textOf(item.type).toLowerCase().replaceAll("_", "");
}

/** Codex has counted the cache into the input already. */
function threadUsage(usage: Fields): AgentEvent {
  return {
    kind: "usage",
    input: numberOf(usage.input_tokens),
    output: numberOf(usage.output_tokens),
    cacheRead: numberOf(usage.cached_input_tokens),
    cacheWrite: numberOf(usage.cache_write_input_tokens),
    costUsd: 0,
    threadTotal: true,
  };
}
