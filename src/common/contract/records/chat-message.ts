import type { AgentCli, EffortLevel } from "./clis.ts";
import type { TurnChangesSummary } from "./turn-changes.ts";
import type { TokenUsage } from "./usage.ts";

/** One saved message of a chat. A conversation is a flat list of them, in the order things happened. */
export type ChatMessage =
  | UserMessage
  | AnswerMessage
  | ThinkingMessage
  | ToolMessage
  | HelperMessage
  | ApprovalMessage
  | ErrorMessage
  | ClosingMessage
  | ReviewMessage
  | ContextMessage
  | PlanMessage
  | ScheduleMessage
  | NoteMessage
  | CompactMessage;

interface Saved {
  id: string;
  text: string;
  at: number;
}

interface Assistant extends Saved {
  role: "assistant";
  /** When it was produced, where that may be long before it was saved. */
  writtenAt?: number;
}

export interface Attachment {
  path: string;
  name: string;
  /**
   * A second path to the same file in plain letters, for an agent whose model would misspell the real one. It
   * works for a day.
   */
  plainPath?: string;
}

/** What sent a message that the user did not write: a job's end, a helper's end, a schedule. */
export type TurnOrigin = "job" | "agents" | "schedule";

/** Opens a turn, unless it joined the running one. */
export interface UserMessage extends Saved {
  role: "user";
  kind: "text";
  attachments?: Attachment[];
  /** Words the user picked but did not write. */
  suggested?: true;
  /** Added to the running turn, and read by the agent at this point. */
  joined?: true;
  /** The id it was sent under, by which a sender that never got an answer can tell that it arrived. */
  sendId?: string;
  origin?: TurnOrigin;
  scheduleId?: string;
  scheduleName?: string;
  /** The chat's notes went to the agent with it. */
  notesSent?: true;
  memoryRetrieval?: MemoryRetrieval;
}

export interface AnswerMessage extends Assistant {
  kind: "text";
  /** A progress note, or the answer itself. */
  phase?: "commentary" | "final_answer";
  /** The turn ended in the middle of these words, so the agent's thread may lack them. */
  brokenOff?: true;
}

export interface ThinkingMessage extends Assistant {
  kind: "thinking";
}

export interface ToolMessage extends Assistant {
  kind: "tool";
  name?: string;
  /** The plan step the call served. */
  planStep?: string;
  /** The call only kept the plan. */
  planCall?: true;
  /** The call was not allowed, and never ran. */
  refused?: true;
  /**
   * The CLI hasn't told yet that the call has ended. If this is still set after the turn, nobody knows
   * whether the call finished. Only the saved row has this field.
   */
  running?: true;
  edit?: EditDiff;
}

/** A helper agent: written when it starts, finished in place when it ends. `text` is its answer. */
export interface HelperMessage extends Assistant {
  kind: "agent";
  name?: string;
  askedTo?: string;
  done?: boolean;
  /** How it ended, when it did not complete. */
  failed?: string;
  /** The turn ended before the helper had answered. */
  stranded?: boolean;
  durationMs?: number;
  tools?: number;
  tokens?: number;
  steps?: HelperStep[];
  /** All steps it took, those no longer kept included. */
  stepsTotal?: number;
}

export interface HelperStep {
  tool: string;
  detail: string;
  at: number;
}

export interface ApprovalMessage extends Assistant {
  kind: "approval";
  approval: ApprovalRow;
}

export interface ErrorMessage extends Assistant {
  kind: "error";
  limit?: LimitFacts;
  /** The CLI whose login is gone. */
  signedOut?: AgentCli;
  /** The maker of models that has refused its key, if the CLI has a key for each. The others still work. */
  refusedBy?: string;
  /** The CLI's process died in the middle of the turn. */
  crash?: { cli: AgentCli; lastWords: string };
  /** The row names background work that was cut off. The chat's agent is told so too. */
  agentsCut?: true;
  /** The trouble is over, or a later row says it better. The row is then not drawn. */
  resolved?: boolean;
}

/** The agent CLI ran out of usage, and no other login was left. */
export interface LimitFacts {
  cli: AgentCli;
  /** The maker of models that has set the limit, if the CLI has a key for each. The others still work. */
  maker?: string;
  resetText: string;
  /** Missing if the agent has named no time. */
  resetsAt?: number;
  /** The service was only busy for a moment. */
  transient: boolean;
  /** All CLIs that have run out by now. The chat isn't offered to go on with them. */
  spent: AgentCli[];
}

/** Closes a turn. Has no text. */
export interface ClosingMessage extends Assistant {
  kind: "meta";
  /** Stop, steering or a quit cut the turn short. */
  stopped?: true;
  /** A quit cut the turn short. A crash leaves no closing row. */
  byQuit?: true;
  usage?: TokenUsage;
  durationMs?: number;
  /** Set after a job's or helper's report: the totals since the user's message. The others are this run's. */
  turn?: { durationMs: number; usage: Partial<TokenUsage> };
  model?: TurnModel;
  login?: { cli: AgentCli; id: string; account?: string };
  /** How long the conversation was at the turn's first and last request, in tokens. */
  contextFirst?: number;
  contextTokens?: number;
  changes?: TurnChangesSummary;
}

/** The model that did the work, whatever the chat is set to by now. */
export interface TurnModel {
  choiceId: string;
  label: string;
  /** The CLI's name as people read it. */
  cli: string;
  effort: EffortLevel | "";
  fast?: boolean;
  ultrafast?: boolean;
  /** The CLI's words declining fast mode. */
  fastOff?: string;
  /** The backup model that answered. */
  fallback?: string;
  /** The app chose the model, for this reason, in this time. */
  auto?: true;
  autoReason?: string;
  autoMs?: number;
  /** Auto could not choose a model, so the chat's last one ran. */
  autoKept?: true;
}

export interface ReviewMessage extends Assistant {
  kind: "review";
  /** The reviewer. */
  name?: string;
  review?: {
    action: "PROCEED" | "REVISE_ACTOR" | "ESCALATE_TO_USER" | "UNREADABLE";
    summary: string;
    issues: ReviewIssue[];
  };
  /** What the agent is sent when the user wants the findings fixed. */
  feedback?: string;
  /** Why there is no verdict. */
  ending?: "stopped" | "timeout" | "failed";
  /** The reviewer's CLI, when its login is gone. */
  signedOut?: AgentCli;
  /** When the change was asked for, if a newer turn stands between it and this row: "11:55 AM". */
  changeFrom?: string;
  work?: ReviewWork;
  usage?: TokenUsage;
  model?: TurnModel;
  /** The user has had the review run again, in a row of its own. */
  retried?: boolean;
}

/** One finding, in the reviewer's own words: any of it may be missing. */
export interface ReviewIssue {
  /** Asked for as CRITICAL, WARNING or NIT. */
  severity?: string;
  file?: string;
  line?: number | null;
  title?: string;
  impact?: string;
  issue?: string;
  suggestion?: string;
  timesRaised?: number;
  repeated?: boolean;
}

/** What a reviewer thought, wrote and ran, the newest part. */
export interface ReviewLog {
  entries: ({ k: "think" | "say"; t: string } | { k: "tool"; name: string; detail: string })[];
  /** How many characters were dropped from the front. */
  dropped: number;
  tools: number;
}

/** What a review read. The lists are short; `moreFiles` counts the rest. */
export interface ReviewScope {
  files: string[];
  moreFiles: number;
  /** Folders outside the chat's own. */
  outside: string[];
}

export interface ReviewWork extends ReviewLog, ReviewScope {
  ms: number;
}

export interface ContextMessage extends Assistant {
  kind: "context";
  report: ContextReport;
}

export interface PlanMessage extends Assistant {
  kind: "plan";
  plan: PlanView;
}

/** The card of a schedule that the turn made. */
export interface ScheduleMessage extends Assistant {
  kind: "schedule";
  scheduleId: string;
}

/** What has become of the chat itself, in the app's words. The agent is not told. */
export interface NoteMessage extends Assistant {
  kind: "note";
}

/** Only in chats of older versions, where readers skip it. */
export interface CompactMessage extends Assistant {
  kind: "compact";
}

/** An agent's request to act, the same for every CLI. */
export interface ApprovalCard {
  kind: "command" | "create" | "edit" | "fetch" | "search" | "other";
  title: string;
  /** The command, path, address, query or tool input. */
  detail: string;
  note?: string;
  /** In the agent's own words, which may say anything. */
  said?: string;
  cwd?: string;
  /** `text` is a ready diff. */
  diffs?: { path: string; old?: string; new?: string; text?: string }[];
  /** The request is too long to be shown whole, so nobody can say yes to it. */
  isCut?: true;
  /** The agent can take a yes that holds for the whole chat. `sessionHint` says what that means with it. */
  canSession: boolean;
  sessionHint?: string;
  /** What exactly is allowed then, such as `git push origin main`. */
  sessionRule?: string;
  /** A no ends the agent's turn. */
  denyEnds: boolean;
  /** The reason given with a no reaches the agent. */
  reasonReaches: boolean;
}

/** A request as the chat keeps it. */
export interface ApprovalRow extends ApprovalCard {
  requestId: string;
  cli: string;
  /** `changed`: a file that it names was changed before the yes, so a further card has asked again. */
  state: "waiting" | "allow" | "session" | "deny" | "cancel" | "stopped" | "changed" | "ended";
  reason?: string;
  /** Cursor's own requests: questions to answer, or a plan to approve. */
  cursorRequest?: "question" | "plan";
  questions?: {
    id: string;
    prompt: string;
    allowMultiple: boolean;
    options: { id: string; label: string }[];
  }[];
}

/** What one edit changed, as much of it as the chat shows. */
export interface EditDiff {
  files: {
    path: string;
    kind: "add" | "update" | "delete";
    added: number;
    removed: number;
    hunks: { oldStart: number; newStart: number; lines: string[] }[];
    /** Changed lines that the hunks leave out. */
    more: number;
  }[];
  moreFiles: number;
  /** The paths of the files that `moreFiles` counts. They still count as changed by the turn. */
  morePaths?: string[];
}

export type StepStatus = "pending" | "active" | "done" | "skipped";

/** A chat's plan as its card shows it. */
export interface PlanView {
  planId: string;
  rev: number;
  state: "live" | "done" | "stopped" | "unfinished";
  total: number;
  done: number;
  skipped: number;
  current: number;
  steps: {
    id: string;
    title: string;
    /** The last two only once the turn has ended. */
    status: StepStatus | "unfinished" | "not-started";
    note: string;
    isNew: boolean;
    startedAt?: number;
    endedAt?: number;
  }[];
  dropped: string[];
  change: { rev: number; added: string[]; dropped: string[]; reason: string } | null;
  text: string;
}

export type ContextPart = "baseline" | "yours" | "answers" | "tools" | "rest";

/** What fills a chat's context, when it was asked for. Shares are parts of the window, 0 to 1. */
export interface ContextReport {
  at: number;
  cli: string;
  model: string;
  /** 0 when not known. */
  window: number;
  used: number;
  share: number;
  measuredWindow: boolean;
  turns: number;
  measuredTurns: number;
  rows: { key: ContextPart; label: string; tokens: number; exact: boolean; share: number }[];
  free: { tokens: number; share: number };
  /** Claude's own breakdown, or why there is none. */
  native: {
    model: string;
    used: number;
    window: number;
    rows: { label: string; tokens: number; share: number }[];
  } | null;
  nativeError?: string;
}

/** Which notes of the project's memory went with a message, and why. Ids and scores only. */
export interface MemoryRetrieval {
  version: 1;
  at: number;
  cli: string;
  mode: "hybrid" | "words" | "unavailable";
  /** Why notes were not matched by meaning. */
  fallbackReason: string | null;
  activeEntries: number;
  /** Left out because the thread had them already. */
  excludedEntries: number;
  storedVectors: number;
  selected: {
    id: string;
    reason: "pinned" | "file" | "meaning" | "meaning+words" | "words";
    cosine: number | null;
    lexicalRank: number | null;
    included: boolean;
  }[];
  model: string;
  embeddingMs: number;
  durationMs: number;
}
