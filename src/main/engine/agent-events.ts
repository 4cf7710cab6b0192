/** The events that every CLI's output is translated into, and the result of a turn. */

import type { ApprovalCard, ApprovalRow, EditDiff } from "../../common/contract/records/chat-message.ts";
import type { AgentCli } from "../../common/contract/records/clis.ts";
import type { TokenUsage } from "../../common/contract/records/usage.ts";

/** What happens in a turn, by kind, in about the order of a turn. */
interface Happenings {
  /** May repeat; the last one is the session to resume. */
  session: { sessionId: string };
  /** A measured window always wins over an assumed one. */
  "context-window": { model: string; window: number; measured: boolean };
  /** For live typing only: the whole block follows as `text` or `thinking`, unless the turn is cut off. */
  delta: { channel: "text" | "thinking"; text: string };
  thinking: { text: string };
  /** `phase` only where the CLI labels its blocks. */
  text: { text: string; phase?: "commentary" | "final_answer" };
  tool: { name: string; detail: string; toolUseId?: string; edit?: EditDiff };
  /** The call never ran: the user, a rule or the mode did not allow it. */
  "tool-refused": { toolUseId: string };
  "tool-edit": { toolUseId: string; edit: EditDiff };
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
  /** A `recovered` retry is over already, and only logged. */
  retry: { message: string; recovered?: true };
  /** `resetsAt` is in Unix seconds, 0 when not given. */
  "rate-limit": { status: "rejected" | "allowed_warning"; message: string; resetsAt: number };
  /** The backup model has answered. A switch to one that then fails as well is not told. */
  "model-fallback": { asked: string; model: string; trigger?: string; text?: string };
  /** About this send only; never saved. */
  note: { text: string };
  /** Exactly one `approval-closed` follows, before `done`. */
  approval: { approval: ApprovalRequest };
  "approval-closed": { requestId: string; outcome: ApprovalOutcome; message: string };
  /** One of these two follows every accepted join, unless it was taken back. */
  joined: { id: string };
  "join-returned": { id: string; reason: ReturnReason };
  /** For product analytics only. */
  "product-tool": { tool: ProductTool };
  /** From whoever wraps an agent and waits for its jobs, never from the engine. */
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

/** A refusal has only `ok` and `error`. */
export interface TurnResult {
  ok: boolean;
  /** Empty when ok or stopped, exactly "timeout" for the time limit, else a sentence for the user. */
  error: string;
  stopped?: boolean;
  /** The process died in the middle of the turn. `error` is then its last words, not a sentence for the user. */
  crashed?: true;
  /** The CLI stopped at a time limit of its own, and reported success. */
  cut?: boolean;
  resumable?: Resumable | "";
  /** Background agents that were stopped before they answered; with `workCut`, work that they handed on. */
  agentsCut?: string[];
  workCut?: boolean;
  agentsStoppedByUser?: string[];
  /** Only background agents still run. Their report comes as a turn of its own. */
  agentsLeft?: true;
  /** A report turn was asked for, and none was waiting. */
  nothing?: true;
  /** The CLI no longer has the session that was to be resumed. It never read the message, and no `error` was emitted. */
  sessionLost?: true;
  /** From whoever waits for an agent's jobs: the chat was handed back to the user while one runs. */
  waitingForUser?: true;
  /** The user ended that wait with a new message. */
  released?: true;
  /** Null when a signal ended the process. */
  exitCode?: number | null;
  sessionId?: string;
}
