/** The events that every CLI's output is translated into, and the result of a turn. */

import type { ApprovalCard, ApprovalRow, EditDiff } from "../../common/contract/records/chat-message.ts";
import type { AgentCli } from "../../common/contract/records/clis.ts";
import type { TokenUsage } from "../../common/contract/records/usage.ts";

/** What happens in a turn, by kind, in about the order of a turn. */
interface Happenings {
  /** A program is being opened, which takes a while. With an empty name it is over. */
  opening: { program: string; isUpdating?: true };
  /** May repeat; the last one is the session to resume. */
  session: { sessionId: string };
  /** A measured window always wins over an assumed one. */
  "context-window": { model: string; window: number; measured: boolean };
  /** For live typing only: the block follows as `text` or `thinking`, unless a message joins or the turn is cut off. */
  delta: { channel: "text" | "thinking"; text: string };
  thinking: { text: string };
  /** `phase` only where the CLI labels its blocks. */
  text: { text: string; phase?: "commentary" | "final_answer" };
  tool: { name: string; detail: string; toolUseId?: string; edit?: EditDiff };
  /** The call never ran: the user, a rule or the mode did not allow it. */
  "tool-refused": { toolUseId: string };
  "tool-edit": { toolUseId: string; edit: EditDiff };
  /** The call is over, whatever came of it. It is for the CLIs that tell no `tool-result`. */
  "tool-ended": { toolUseId: string };
  /** `launched`: the call only started background work, whose answer comes as `agent-result`. */
  "tool-result": { toolUseId: string; text: string; usage: HelperUsage | null; launched: boolean };
  /** A subagent began. `agentId` is the id of the call that launched it, as in `agent-delta`. */
  "agent-start": { agentId: string; name: string; askedTo: string };
  /** Ties a task's id (`agentId`), by which its answer will be addressed, to its call. */
  "agent-task": { agentId: string; toolUseId: string; name: string; background: boolean };
  "agent-delta": { agentId: string } & (
    | { text: string; tool?: undefined; detail?: undefined }
    | { tool: string; detail: string; text?: undefined }
  );
  /** The first result of an agent counts; a resumed one may send more. */
  "agent-result": { agentId: string; toolUseId: string; status: string; text: string; usage: HelperUsage };
  /** One finished request. `input` is new input only, without cache reads. */
  "usage-live": { input: number; output: number };
  /** How long the conversation is now. */
  context: { tokens: number };
  /** "fast" when fast mode was served. */
  speed: { speed: string };
  "fast-notice": { text: string };
  /** A `recovered` retry is over already, so the user isn't told of it. */
  retry: { message: string; recovered?: true };
  /** `resetsAt` is in Unix seconds, 0 when not given. */
  "rate-limit": { status: "rejected" | "allowed_warning"; message: string; resetsAt: number };
  /** The backup model has answered. No event tells of a switch to one that then fails too. */
  "model-fallback": { asked: string; model: string; trigger?: string; text?: string };
  /** About this send only; never saved. */
  note: { text: string };
  /** The message is a command of the CLI's, which has to come first. So the agent was told nothing else with it. */
  command: unknown;
  /** The CLI has put a summary in the place of its thread, in which what the app had told it is missing. */
  "summed-up": unknown;
  /** Exactly one `approval-closed` follows, before `done`. */
  approval: { approval: ApprovalRequest };
  "approval-closed": { requestId: string; outcome: ApprovalOutcome; message: string };
  /** One of these two follows every accepted join, unless it was taken back. */
  joined: { id: string };
  "join-returned": { id: string; reason: ReturnReason };
  /** For product analytics only. */
  "product-tool": { tool: ProductTool };
  /** From `jobs/turn/job-turn.ts`, which wraps an agent and waits for its jobs. Never from the engine. */
  "job-wait": { waiting: boolean };
  /** The same words come once in a turn. With `signedOut` the CLI has named its login as the cause, whatever the words. */
  error: { message: string; signedOut?: true };
  /**
   * `input` counts cached tokens too. The turn's usage is the sum of these, except that a `threadTotal` is the
   * thread's since it began. `totalAfter` is that total beside a turn's own figures, for a CLI that may report either.
   */
  usage: Required<TokenUsage> & { threadTotal?: true; totalAfter?: TokenUsage };
  /** At most once, and last. A turn that never started has none, so end on the result. */
  done: unknown;
}

export type AgentEvent = { [Kind in keyof Happenings]: { kind: Kind } & Happenings[Kind] }[keyof Happenings];

export type EventOf<Kind extends AgentEvent["kind"]> = Extract<AgentEvent, { kind: Kind }>;

export interface HelperUsage {
  tokens: number;
  tools: number;
  durationMs: number;
}

export type ApprovalRequest = ApprovalCard &
  Pick<ApprovalRow, "cursorRequest" | "questions"> & { cli: AgentCli; requestId: string };

/** The user's answer, or: Stop closed it, or the agent or its turn ended it. */
export type ApprovalOutcome = "allow" | "session" | "deny" | "stopped" | "ended";

export type ReturnReason = "ended" | "stopped" | "closed" | "unread";

/** A tool's use as product analytics may know it. Not every CLI tells of them in this way. */
export interface ProductTool {
  action: "start" | "complete";
  id: string;
  category: "shell" | "browser" | "connector" | "file_read" | "file_write" | "other";
  success?: boolean;
  skillUsed: boolean;
}

/** Why a turn ended before its answer, in a way that resuming the session can finish. */
export type Resumable = "unfinished" | "background-cut" | "background-unresolved" | "background-user-stopped";

/** What became of background agents that didn't answer within the turn. */
export interface BackgroundEnds {
  /** The agents that were stopped before they answered, or with `workCut` the work that they handed on. */
  agentsCut: string[];
  workCut: boolean;
  agentsStoppedByUser: string[];
}

/**
 * How a turn ended, which `outcome` says. It is `ok` when nothing went wrong, also if the agent now waits for
 * the user. A stopped turn isn't `ok`, but is no failure either.
 */
export type TurnResult = (WentWell | WentOtherwise) & {
  sessionId?: string;
  /** Null when a signal ended the process. */
  exitCode?: number | null;
};

type WentWell = { ok: true; error?: undefined } & (
  | {
      outcome: "answered";
      /** Only background agents still run. Their report comes as a turn of its own. */
      agentsLeft?: true;
      agentsStoppedByUser?: string[];
    }
  /** From `jobs/turn/job-turn.ts`: a job still runs, and the agent needs the user first. */
  | { outcome: "needs-user" }
  /** From there too: the user's next message ended the wait for a job, which still runs. */
  | { outcome: "released" }
);

type WentOtherwise = { ok: false } & (
  | { outcome: "stopped"; error?: undefined }
  | TurnFailure
  /** The CLI no longer has the session that was to be resumed. It never read the message, and no `error` was emitted. */
  | { outcome: "session-lost"; error: string }
  /** A report turn was asked for, and none was waiting. */
  | { outcome: "nothing"; error: string }
);

type TurnFailure = {
  outcome: "failed";
  /** A sentence for the user, except after a crash or at the time limit. */
  error: string;
} & (
  | { failure: "error" }
  /** `error` is then "timeout". */
  | { failure: "time-limit" }
  /** The CLI stopped at a time limit of its own, and reported success. */
  | { failure: "cli-limit" }
  /** The process died in the middle of the turn. `error` is then its last words. */
  | { failure: "crash" }
  /** The turn ended before its answer. `resumable` is empty where resuming the session can't finish it. */
  | ({ failure: "cut-short"; resumable: Resumable | "" } & BackgroundEnds)
);

/** A turn that ended before its answer. */
export type CutShort = Extract<TurnResult, { failure: "cut-short" }>;

export function turnFailure(error: string): TurnResult {
  return { ok: false, outcome: "failed", failure: "error", error };
}
