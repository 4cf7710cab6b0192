/**
 * The lines a turn leaves in the log, from which a failure can be understood without asking the user. They hold ids,
 * settings, counts and the CLI's own error words, which the caller has masked, and never anything of the conversation.
 */
import type { TurnModel } from "../../common/contract/records/chat-message.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import type { EventOf, TurnResult } from "../engine/index.ts";

/** A CLI that prints a stack trace must not fill the log. */
const MAX_TEXT = 300;

interface Who {
  chatId: string;
  cli: string;
}

type Fields = Record<string, string | number | boolean | undefined>;

export function startLine(turn: Who & { model: TurnModel; mode: string; loginId: string }): string {
  const { chatId, cli, model, mode, loginId } = turn;
  const settings = { model: model.choiceId, mode, effort: model.effort, fast: model.fast === true };
  return line("start", { chat: chatId, cli, ...settings, login: loginId });
}

/** Empty for an event without words. */
export function cliErrorLine(event: EventOf<"error" | "retry">, { chatId, cli }: Who): string {
  const text = capped(event.message);
  const recovered = event.kind === "retry" ? event.recovered : undefined;
  return text && `${line(`cli-${event.kind}`, { chat: chatId, cli, recovered })} ${text}`;
}

export function endLine(end: {
  chatId: string;
  outcome: TurnResult;
  ms: number;
  usage: { input: number; output: number };
  contextTokens: number;
}): string {
  const { outcome, usage } = end;
  const failure = outcome.outcome === "failed" ? outcome.failure : undefined;
  const error = failure === "time-limit" ? "" : capped(outcome.error ?? "");
  const cutShort = "resumable" in outcome ? outcome : undefined;
  const stoppedByUser = "agentsStoppedByUser" in outcome ? outcome.agentsStoppedByUser?.length : 0;
  const facts = line("end", {
    chat: end.chatId,
    ok: outcome.ok,
    stopped: outcome.outcome === "stopped",
    ms: Math.max(0, end.ms),
    code: outcome.exitCode ?? undefined,
    timeout: failure === "time-limit" || undefined,
    cut: failure === "cli-limit" || undefined,
    resumable: cutShort?.resumable || undefined,
    agentsCut: cutShort?.agentsCut.length || undefined,
    agentsStoppedByUser: stoppedByUser || undefined,
    needsUser: outcome.outcome === "needs-user" || undefined,
    released: outcome.outcome === "released" || undefined,
    in: usage.input,
    out: usage.output,
    context: end.contextTokens,
  });
  return error ? `${facts} error=${JSON.stringify(error)}` : facts;
}

export function failoverLine(move: Who & { from: string; to?: string; transient?: boolean }): string {
  const { chatId, cli, from, to = "none", transient } = move;
  return line("failover", { chat: chatId, cli, from, to, reason: transient ? "busy" : "limit" });
}

export function signedOutLine({ chatId, cli }: Who): string {
  return line("signed-out", { chat: chatId, cli });
}

/** A turn that ended short was taken up again without the user. */
export function resumeLine(resume: { chatId: string; reason: string; attempt: number }): string {
  return line("resume", { chat: resume.chatId, reason: resume.reason, attempt: resume.attempt });
}

/** One of the app's own steps failed. */
export function faultLine(chatId: string, reason: string): string {
  return `${line("error", { chat: chatId })} ${capped(reason)}`;
}

/** A field without a value is left out. A blank in a value would read as the start of another field. */
function line(name: string, fields: Fields): string {
  const pairs = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${key}=${String(value).replaceAll(/\s+/g, "_") || "-"}`);
  return ["[agent-turn]", name, ...pairs].join(" ");
}

function capped(text: string): string {
  return oneLine(text).slice(0, MAX_TEXT);
}
