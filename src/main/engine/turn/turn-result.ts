/** The rules that make a result of what a turn has seen. */
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { Resumable, TurnResult } from "../agent-events.ts";
import type { Turn } from "./turn.ts";

/** What a turn left undone. Without a `message` its answer stands. */
export interface Shortfall {
  message?: string;
  resumable?: Resumable;
  agentsCut?: string[];
  workCut?: boolean;
  agentsStoppedByUser?: string[];
}

export interface Ending {
  result: TurnResult;
  /** To be said as errors before `done`. */
  reports: string[];
}

export const NOTHING_TO_ADOPT: TurnResult = {
  ok: false,
  nothing: true,
  error: "There is no background agent report to show.",
};

/** A CLI stops at a time limit of its own and reports success, with this sign on its error output. */
export interface OwnLimit {
  sign: RegExp;
  error: string;
  /** For the chat. With `partial` some of the answer was seen. */
  message(timeoutMs: number, partial: boolean): string;
}

/** Of a turn that ran. It is ok unless `outcome` says that it failed or was stopped. */
export function turnResult(turn: Turn, outcome: Partial<TurnResult> = {}): TurnResult {
  return {
    ok: !outcome.error && !outcome.stopped,
    stopped: false,
    cut: false,
    resumable: "",
    agentsCut: [],
    workCut: false,
    agentsStoppedByUser: [],
    sessionId: turn.sessionId(),
    error: "",
    ...outcome,
  };
}

/** Stop and the time limit come before all else that happened. Undefined when there was neither. */
export function interruptedEnding(turn: Turn, timedOut: boolean): Ending | undefined {
  if (!turn.stopped && !timedOut) return undefined;
  return { result: turnResult(turn, turn.stopped ? { stopped: true } : { error: "timeout" }), reports: [] };
}

/** Of a turn that came to its end by itself. */
export function naturalEnding(turn: Turn, shortfall: Shortfall, protocolError: string): Ending {
  const { message = "", resumable: why, ...work } = shortfall;
  const resumable = why && !protocolError && turn.sessionId() ? why : "";
  const error = message || protocolError;
  const deferred = resumable && turn.setup.settings.deferIncomplete;
  return {
    result: turnResult(turn, { ...work, resumable, error }),
    reports: error && !deferred ? [error] : [],
  };
}

export function cutEnding(turn: Turn, { error, message }: OwnLimit, partial: boolean): Ending {
  const reports = [message(turn.setup.settings.timeoutMs, partial)];
  return { result: turnResult(turn, { cut: true, error }), reports };
}

/** A CLI's last words are lines joined into one, where a secret of several lines would no longer be recognised. */
export function failedEnding(turn: Turn, lastWords: string): Ending {
  const error = textOf(turn.setup.settings.maskSecrets(lastWords));
  return { result: turnResult(turn, { error }), reports: [error] };
}

/** Of a turn whose process exited badly without having reported an error. */
export function crashedEnding(turn: Turn, lastWords: string): Ending {
  const { command, label } = CLI_FACTS[turn.setup.choice.cli];
  if (isMissing(command, lastWords))
    return failedEnding(
      turn,
      `${label} was not found. Install it in Settings, Agents, or choose another agent.`,
    );
  const { result, reports } = failedEnding(turn, lastWords);
  return { result: { ...result, crashed: true }, reports };
}

/** A program that was found is started by its path, so a plain name is one that no folder of the PATH has. */
function isMissing(command: string, lastWords: string): boolean {
  return lastWords.includes(`spawn ${command} ENOENT`);
}

/** It reports no error, because the caller can still have the message answered in a new session. */
export function lostSessionEnding(turn: Turn): Ending {
  const error = `${CLI_FACTS[turn.setup.choice.cli].label} no longer has the session of this chat.`;
  return { result: turnResult(turn, { sessionLost: true, error }), reports: [] };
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
  return turnResult(turn, { stopped: true });
}
