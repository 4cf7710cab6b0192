/** The rules that make a result of what a turn has seen. */
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import { type BackgroundEnds, type Resumable, type TurnResult, turnFailure } from "../agent-events.ts";
import { notFoundWords } from "../processes/cli-process.ts";
import type { Turn } from "./turn.ts";

/** What a turn left undone. Without a `message` its answer stands. */
export interface Shortfall extends Partial<BackgroundEnds> {
  message?: string;
  resumable?: Resumable;
}

export interface Ending {
  result: TurnResult;
  /** To be said as errors before `done`. */
  reports: string[];
}

export const NOTHING_TO_ADOPT: TurnResult = {
  ok: false,
  outcome: "nothing",
  error: "There is no background agent report to show.",
};

/** A CLI stops at a time limit of its own and reports success, with this sign on its error output. */
export interface OwnLimit {
  sign: RegExp;
  error: string;
  /** For the chat. With `partial` some of the answer was seen. */
  message(timeoutMs: number, partial: boolean): string;
}

export function unansweredMessage(name: string): string {
  return `${name} ended the turn without answering. Send your message again.`;
}

/** The ending of a turn whose answer is there, or whose error was said already. */
export function answeredEnding(turn: Turn, { agentsLeft = false, error = "" } = {}): Ending {
  const answered: TurnResult = { ok: true, outcome: "answered", ...(agentsLeft && { agentsLeft }) };
  return { result: { ...(error ? turnFailure(error) : answered), sessionId: turn.sessionId() }, reports: [] };
}

export function stoppedEnding(turn: Turn): Ending {
  return { result: { ok: false, outcome: "stopped", sessionId: turn.sessionId() }, reports: [] };
}

/** Stop and the time limit come before all else that happened. Undefined when there was neither. */
export function interruptedEnding(turn: Turn, timedOut: boolean): Ending | undefined {
  if (turn.stopped) return stoppedEnding(turn);
  if (!timedOut) return undefined;
  const limit = { ok: false, outcome: "failed", failure: "time-limit", error: "timeout" } as const;
  return { result: { ...limit, sessionId: turn.sessionId() }, reports: [] };
}

/** The ending of a turn that came to its end by itself. */
export function naturalEnding(turn: Turn, shortfall: Shortfall, protocolError: string): Ending {
  const {
    message = "",
    resumable: why,
    agentsCut = [],
    workCut = false,
    agentsStoppedByUser = [],
  } = shortfall;
  const sessionId = turn.sessionId();
  const error = message || protocolError;
  if (!error)
    return { result: { ok: true, outcome: "answered", agentsStoppedByUser, sessionId }, reports: [] };
  if (!why) return { result: { ...turnFailure(error), sessionId }, reports: [error] };

  const resumable = !protocolError && sessionId ? why : "";
  const background = { agentsCut, workCut, agentsStoppedByUser };
  return {
    result: {
      ok: false,
      outcome: "failed",
      failure: "cut-short",
      resumable,
      ...background,
      error,
      sessionId,
    },
    reports: resumable && turn.setup.settings.deferIncomplete ? [] : [error],
  };
}

export function cutEnding(turn: Turn, { error, message }: OwnLimit, partial: boolean): Ending {
  return {
    result: { ok: false, outcome: "failed", failure: "cli-limit", error, sessionId: turn.sessionId() },
    reports: [message(turn.setup.settings.timeoutMs, partial)],
  };
}

/**
 * The ending of a turn that failed, with the CLI's last words as its error. They are masked here, because
 * their lines were joined into one, and nothing later would recognise a secret of several lines in it.
 */
export function failedEnding(turn: Turn, lastWords: string): Ending {
  const error = textOf(turn.setup.settings.maskSecrets(lastWords));
  return { result: { ...turnFailure(error), sessionId: turn.sessionId() }, reports: [error] };
}

/** The ending of a turn whose process exited badly without having reported an error. */
export function crashedEnding(turn: Turn, lastWords: string): Ending {
  const notFound = notFoundWords(turn.setup.choice.cli, lastWords);
  if (notFound) return failedEnding(turn, notFound);
  const { result, reports } = failedEnding(turn, lastWords);
  return { result: { ...result, outcome: "failed", failure: "crash" } as TurnResult, reports };
}

/** It reports no error, because the caller can still have the message answered in a new session. */
export function lostSessionEnding(turn: Turn): Ending {
  const error = `${CLI_FACTS[turn.setup.choice.cli].label} no longer has the session of this chat.`;
  return { result: { ok: false, outcome: "session-lost", error, sessionId: turn.sessionId() }, reports: [] };
}

/** A wait before the turn begins, which Stop cuts short. */
export function untilStopped(turn: Turn, wait: Promise<unknown>): Promise<unknown> {
  const stop = Promise.withResolvers<void>();
  turn.terminate = stop.resolve;
  return Promise.race([wait, stop.promise]);
}

/** For a turn that Stop reached while it waited to begin. */
export function stoppedBeforeStart(turn: Turn): TurnResult {
  turn.emit({ kind: "done" });
  return stoppedEnding(turn).result;
}
