import type { Attachment, ChatMessage, TurnOrigin } from "./chat-message.ts";
import type { ApprovalLevel, EffortLevel } from "./clis.ts";
import type { TokenUsage } from "./usage.ts";

/** The kinds that a chat's first message decides, once, and that are saved with it. */
export type SavedKind = "fix" | "design" | "build";

export interface ChatAddress {
  /** The project's folder. */
  repoPath: string;
  chatId: string;
}

/** How a chat's turns run, and how they are reviewed. */
export interface ComposerSettings {
  /** The agent's model, as the id of a `ModelChoice`. */
  coderChoiceId: string;
  /** Empty: no review. */
  reviewerChoiceId: string;
  /** The app chooses among the CLI's models each time; the choice id then holds its latest pick. */
  coderAuto: boolean;
  reviewerAuto: boolean;
  /** Empty: the model's own default. */
  effort: EffortLevel | "";
  reviewerEffort: EffortLevel | "";
  /** Of `fast` and `ultrafast` at most one is on, and the same goes for the reviewer's. */
  fast: boolean;
  reviewerFast: boolean;
  ultrafast: boolean;
  reviewerUltrafast: boolean;
  /** The id of an `OutputMode`. */
  mode: string;
  /** The login the chat is pinned to; empty for whichever is active. */
  accountId: string;
  approvalLevel: ApprovalLevel;
}

export type ChatCategory = SavedKind;

export interface ChatTotals {
  input: number;
  output: number;
  costUsd: number;
  turns: number;
}

/** What a chat and its row in the project's list have in common. */
interface ChatFacts extends ComposerSettings {
  id: string;
  title: string;
  agentName: string;
  /** The folder or worktree row the chat runs in; empty for the project itself. */
  worktreeId: string;
  /** The older name of `worktreeId`, which always holds the same. */
  workspaceId: string;
  cwd: string;
  branchSlug: string;
  /** How full the agent's context is; 0 when nothing was measured yet. */
  contextTokens: number;
  contextWindow: number;
  /** Earlier chats whose content the first turn is given. */
  contextChatIds: string[];
  bookmarked: boolean;
  pinned: boolean;
  createdAt: number;
  /** When the chat was last talked to. Lists are ordered by it, so the app's own bookkeeping leaves it alone. */
  updatedAt: number;
  totals: ChatTotals;
}

/** One saved chat. */
export interface ChatRecord extends ChatFacts {
  /** Oldest first. */
  messages: ChatMessage[];
  /** False keeps its turns from full access whatever the approval level says. */
  fullPermissions: boolean;
  /**
   * The variables that the chat's session was prepared with. No run gets them unchecked, since anybody may
   * have written the chat's file.
   */
  env: Record<string, string>;
  /** Other source folders of the project that the agent may read and edit. */
  extraDirs: string[];
  scheduleId?: string;
  category?: ChatCategory;
  notes?: string;
  notesAt?: number;
  readAt?: number;
  savedAnswers?: SavedAnswer[];
  sideAnswers?: SideAnswer[];
  /** In a fork: the chats that it goes on from, by their ids, as they were when it was forked. */
  keptTalks?: Record<string, KeptTalk>;

  /** The CLI's own thread the chat is on; empty before the first answer. */
  sessionId: string;
  /** Every thread that the chat has had, by `cli|login`, or by `cli|login|aside` with a `threadAside`. */
  threads: Record<string, string>;
  /**
   * The login that the chat's thread belongs to. It is needed when the chat is pinned to no login, and
   * another one has become active.
   */
  threadLogin?: string;
  /**
   * Empty while the chat is on its login's first thread. When work in the background holds that thread with
   * other rights, the chat is on a second one, and this names the rights of the turns there.
   */
  threadAside?: string;
  /** What each thread knows, by the same key as in `threads`. */
  knowledge?: Record<string, ThreadKnowledge>;
  /** The last running total each thread reported, by thread id. */
  usageTotals?: Record<string, TokenUsage>;
  /** `contextWindow` is the CLI's own figure, not one read from the model's name. */
  contextWindowMeasured?: boolean;

  /** The last written summary for export, and what it was made from. */
  summary: string;
  summaryStamp: string;
  /** The note a fresh thread starts from. It covers the messages before the index `contextNoteThrough`. */
  contextNote: string;
  contextNoteThrough: number;
  contextNoteAt: number;
  /** The choice id of the model that wrote the note, or "user". */
  contextNoteBy: string;
  /** The note is ready. Between two turns, the chat moves to a fresh thread that starts from it. */
  contextSwapReady: boolean;
  /** The note as older versions kept it, read while `contextNote` is empty. */
  compactSummary: string;
  compactedAt: number;

  /** The reset time of the usage window whose coming end was last announced. */
  limitNoteResetsAt?: number;
  /** The plan the last turn left unfinished. */
  planCarry?: string;
  /** What edits of sent messages removed; the latest three. */
  rewound?: Rewind[];
  /**
   * How often the user has taken each entry out of this chat or brought it back, both counted together. With
   * an odd number the entry is out, and no other version of the file brings it back. See
   * `main/chats/disk/chat-versions.ts`.
   */
  cuts?: Record<string, number>;

  /**
   * What threads know, as older copies of the app on this computer read it. It is written for them, and read only where
   * they have written last: see `main/chats/thread-knowledge.ts`.
   */
  sentContext?: Record<string, ToldContext>;
  handoverPending: boolean;
  contextSeedPending: boolean;
  contextNoteNotify: boolean;
  movedFrom?: string;
}

/** All of a chat that somebody has said or written. */
export type ChatEntries = Pick<ChatRecord, "messages" | "sideAnswers" | "savedAnswers" | "notes" | "notesAt">;

/** What a chat had said at the time when another one was forked. */
export interface KeptTalk {
  name: string;
  /** The conversation as an agent is told it. A page only gets it in chats that came with the project. */
  text: string;
}

/** What left a chat when it was taken back to before the message `messageId`. */
export interface Rewind {
  at: number;
  messageId: string;
  messages: ChatMessage[];
}

/** What the agent's thread knows of its chat. It counts only once the agent has shown that it read the words. */
export interface ThreadKnowledge {
  /** The thread that this is about. A thread that takes its place knows none of it. */
  sessionId: string;
  /** The id of the user's last message that the thread knows, along with all before it. Empty for none. */
  heardThrough: string;
  /** What each participant has told it, by the participant's name: digests of lines, ids or stamps. */
  told: Record<string, string[]>;
}

export interface ToldContext {
  mode: string;
  full: boolean;
  memory: string[];
  runnerInstructionsStamp: string;
  notesAt: number;
}

/** What a window must know of a chat whose file anybody may have written. */
interface Origin {
  /** It came with its project's folder, and the user has not written in it on this computer. */
  isForeign?: boolean;
}

/** A chat as it is opened: whole, or its latest exchanges. */
export interface OpenedChat extends ChatRecord, Origin {
  /** Only on a page of a chat: its first message when there are older ones, else null. */
  historyBefore?: string | null;
  /** Where a fork of it works. Missing when that folder is gone, or isn't the project's. */
  forkPlace?: Pick<ChatRecord, "cwd" | "worktreeId" | "branchSlug">;
  /** Why its latest words are in memory alone, when they are. */
  unsaved?: string;
}

/** A chat in its project's list, without the conversation. */
export interface ChatIndexRow extends ChatFacts {
  scheduleId: string;
  messageCount: number;
  hasNotes: boolean;
  category: ChatCategory | "";
  /** How the last turn ended. All empty for a chat nobody has written to. */
  lastRole: "user" | "assistant" | "";
  lastKind: "text" | "error" | "";
  lastAt: number;
  question: string;
  lastLine: string;
  /**
   * The time of the last message if the newest turn isn't finished: it still runs, or the end of the app cut
   * it off. Else 0.
   */
  unfinishedAt: number;
  /** An answer newer than this is unread. */
  readAt: number;
  /** Lines the chat's agent changed. */
  changes: { added: number; removed: number };
}

export interface ListedChat extends ChatIndexRow, Origin {
  /** When the running turn began; 0 when idle. */
  activeStartedAt: number;
}

export interface NewChat extends Partial<ComposerSettings> {
  repoPath: string;
  cwd?: string;
  agentName?: string;
  branchSlug?: string;
  worktreeId?: string;
  fullPermissions?: boolean;
  env?: Record<string, string>;
  extraDirs?: string[];
}

/** A message for a chat's agent. */
export interface ChatWords extends ChatAddress {
  /** The sender's own name for the message. The saved row carries it as `sendId`. */
  id?: string;
  /** What the agent reads. */
  text: string;
  /** What the chat shows, when that is something else. */
  display?: string;
  attachments?: Attachment[];
  /** The composer as it was when the message was written. */
  settings?: Partial<ComposerSettings>;
  connectorConnectionIds?: string[];
}

/** One turn asked of the main process. */
export interface ChatSendRequest extends ChatWords {
  /** The user did not write these words: a suggestion or a reply button. */
  suggested?: boolean;
  /** Absent for the user's own messages. */
  origin?: TurnOrigin;
  /** With the origin "agents": the CLI already began this turn by itself. */
  adopt?: boolean;
  scheduleId?: string;
  scheduleName?: string;
}

/** How a send went. It is ok when nothing went wrong, also while the agent waits for the user. */
export type TurnOutcome = (
  | ({
      ok: true;
      error?: "";
      /**
       * The agent needs the user before it can go on, though one of its jobs still runs. A message that was
       * already in the queue is no answer to that.
       */
      waitingForUser?: true;
      /** The app answered the message itself. */
      command?: "context";
    } & Partial<RunReport>)
  | { ok: false; error?: ""; stopped: true }
  /** Nothing was saved or started, so the message is still the sender's. */
  | { ok: false; error: string; refused: true; busy?: true; moved?: true; brings?: BroughtSettings }
  | { ok: false; error: string; stopped?: false }
) & {
  stopped?: boolean;
  refused?: true;
  /** Refused because the chat is answering. */
  busy?: true;
  /**
   * A report or a scheduled run was refused, because the chat has moved to another agent or login. Only a
   * message of the user's hands the conversation over to that.
   */
  moved?: true;
  /** Refused until the user has said whether agents may use these settings of the folder. */
  brings?: BroughtSettings;
  waitingForUser?: true;
};

/** A folder, and the files in it by which an agent starts programs or sends a login elsewhere. */
export interface BroughtSettings {
  folder: string;
  files: string[];
  areUsed: boolean;
}

/** What the sender of a schedule's run hears of the answer. */
export interface RunReport {
  needsUser: boolean;
  /** What the agent asks, or empty. */
  question: string;
  summary: string;
}

/** A question that a run beside the agent's turn answered. */
export interface SideAnswer {
  /** The id of the queued message. */
  id: string;
  question: string;
  answer: string;
  /** The user message that opened the turn which was running. */
  turnId: string;
  model: string;
  at: number;
  answeredAt: number;
}

/** What a side answer's run made of a message: it answered it, or left it to the chat's agent. */
export type SideReply =
  | { ok: true; route: "answer"; text: string; model: string; error: "" }
  | { ok: true; route: "queue"; model: string; error: string }
  | { ok: true; route: "send" }
  | { ok: false; route: "queue"; error: string };

/** An answer the user kept. The text is a copy, so later changes to the turn leave it alone. */
export interface SavedAnswer {
  /** The id of the turn's closing message. */
  id: string;
  title: string;
  text: string;
  model: string;
  /** The user message that opened the turn; may be empty. */
  userId: string;
  at: number;
  savedAt: number;
}
