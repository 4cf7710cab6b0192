import type { Answer, Cancelable, Done, Refusal } from "./answers.ts";
import { packed, push, request } from "./operations.ts";
import type {
  ChatAddress,
  ChatIndexRow,
  ChatRecord,
  ChatSendRequest,
  ChatWords,
  ComposerSettings,
  ListedChat,
  NewChat,
  OpenedChat,
  SideAnswer,
  SideReply,
  TurnOutcome,
} from "./records/chat.ts";
import type { ChatEvent } from "./records/chat-event.ts";
import type { ContextPart } from "./records/chat-message.ts";
import type {
  BackgroundTask,
  ChatProcesses,
  HelperAgentView,
  HelperLog,
  JobStatus,
  MailboxMessage,
  RelayLine,
  Repeat,
  RepeatRule,
} from "./records/chat-work.ts";
import type { LoginMove } from "./records/clis.ts";
import type { ProjectMemory } from "./records/project.ts";
import type { ChatProperties, ProjectProperties } from "./records/usage.ts";

const byId = packed((id: string) => ({ id }));

/** Chats and their turns; what runs beside them; their context and the project's memory. */
export const agentChats = {
  chatList: request<[payload: { repoPath: string }], Answer<{ chats: ListedChat[] }>>(),
  chatCreate: request<[payload: NewChat], Answer<{ chat: ChatRecord }>>(),
  chatOpen: request<[payload: ChatAddress & PageOfChat], Answer<{ chat: OpenedChat }>>(),
  chatDelete: request<[payload: ChatAddress], Done>(),
  /** Answers only when the whole turn is over. */
  chatSend: request<[payload: ChatSendRequest], TurnOutcome>(),
  /** Starts the chat's agent process while the user types. */
  chatPrewarm: request<
    [payload: ChatAddress & { settings?: Partial<ComposerSettings> }],
    { ok: true; starting: true } | { ok: false; skipped: string }
  >(),
  chatRunning: request<[], Answer<{ chatIds: string[] }>>(),
  chatStop: request<[payload: ChatAddress & { closeTab?: boolean; intent?: "steer" }], Answer<Stopped>>(),
  chatReopen: request<[payload: { chatId: string }], Done>(),
  /** Ends a wait on jobs without cancelling them, so that a message can go through. */
  chatRelease: request<[payload: { chatId: string }], { ok: boolean; released: boolean }>(),
  chatJoin: request<[payload: ChatWords & { id: string }], { ok: true } | { ok: false; reason: NotJoined }>(),
  chatJoinCancel: request<
    [payload: { chatId: string; id: string }],
    { ok: true } | { ok: false; reason: "gone" | "read" }
  >(),
  chatApproval: request<[payload: ApprovalAnswer], Done>(),
  chatProcesses: request<[payload: ChatAddress], Answer<ChatProcesses>>(),
  chatRewind: request<[payload: MessageAddress], Answer<Shortened>>(),
  chatDeleteExchange: request<[payload: MessageAddress], Answer<Shortened>>(),
  chatSetModels: request<[payload: ChatAddress & Partial<ComposerSettings>], ChangedRow>(),
  chatRename: request<[payload: ChatAddress & { agentName: string }], ChangedRow>(),
  chatBookmark: request<[payload: ChatAddress & { bookmarked: boolean }], ChangedRow>(),
  chatPin: request<[payload: ChatAddress & { pinned: boolean }], ChangedRow>(),
  /** `max`: how much of the notes the agent is handed, in characters. */
  chatNotes: request<[payload: ChatAddress], Answer<{ notes: string; max: number }>>(),
  chatSetNotes: request<[payload: ChatAddress & { notes: string }], Answer<{ hasNotes: boolean }>>(),
  /** `busy`: the chat is answering and stays where it is. */
  chatMove: request<
    [payload: ChatAddress & { worktreeId: string; cwd: string; branchSlug: string }],
    { ok: true; chat: ChatIndexRow } | (Refusal & { busy?: true })
  >(),
  chatMarkRead: request<[payload: ChatAddress & { at?: number }], ChangedRow>(),
  chatSetContext: request<[payload: ChatAddress & { contextChatIds: string[] }], { ok: boolean }>(),
  chatExport: request<
    [payload: ChatAddress & { mode: "full" | "summary" }],
    Answer<{ text: string; cached?: true }>
  >(),
  chatSaveExport: request<
    [payload: { filename?: string; text: string; title?: string }],
    Cancelable<{ path: string }>
  >(),
  chatSideAsk: request<[payload: ChatAddress & { askId: string; text: string }], SideReply>(),
  chatSideCancel: request<[payload: { askId: string }], Done>(),
  chatSideSave: request<
    [payload: ChatAddress & { entry: SideAnswer }],
    Answer<{ sideAnswers: SideAnswer[] }>
  >(),
  chatProperties: request<[payload: ChatAddress], Answer<{ properties: ChatProperties }>>(),
  projectProperties: request<
    [payload: { repoPath: string; chatIds: string[] }],
    Answer<{ properties: ProjectProperties }>
  >(),
  onChatEvent: push<ChatEvent>(),
  /** A project's index was damaged, and has been made again from its chats. */
  onChatListRebuilt: push<{ repoPath: string }>(),
  onLoginChanged: push<LoginMove>(),

  /** Null once the helper has finished: its row in the chat then holds the steps. */
  chatAgentSteps: request<
    [payload: { chatId: string; messageId: string }],
    Answer<{ log: HelperLog | null }>
  >(),
  helperList: request<[payload: MessageAddress], Mailbox>(),
  helperSend: request<[payload: MessageAddress & { id: string; text: string }], Mailbox>(),
  /** `confirm` allows a note to be sent again that may have arrived already. */
  helperAction: request<
    [payload: MessageAddress & { id: string; action: "retry" | "dismiss"; confirm?: boolean }],
    Mailbox
  >(),
  helperRelayLines: request<[payload: ChatAddress], Answer<{ lines: RelayLine[] }>>(),
  /** Stops the review and leaves the chat's turn alone. */
  reviewStop: request<[payload: { chatId: string }], { ok: boolean }>(),
  reviewAgain: request<[payload: ChatAddress], Done>(),
  /** Follows the jobs that an earlier run of the app left behind. */
  jobWatchScan: request<[payload: { repoPaths: string[] }], { ok: true; watching: number } | { ok: false }>(),
  backgroundTasks: request<[], Answer<{ tasks: BackgroundTask[]; agents: HelperAgentView[] }>>(),
  stopBackgroundTask: byId.answers<Done>(),
  stopBackgroundAgent: byId.answers<Done>(),
  stopAllBackgroundTasks: request<[], Answer<{ stopped: number }>>(),
  restartBackgroundTask: byId.answers<Answer<{ status: JobStatus }>>(),
  backgroundTaskLog: byId.answers<Answer<{ text: string }>>(),
  /** Without a list every ended row goes. Returns how many did. */
  clearEndedBackgroundTasks: packed((ids?: string[]): { ids?: string[] } =>
    Array.isArray(ids) ? { ids } : {},
  ).answers<Answer<{ cleared: number; agents: number }>>(),
  chatRepeat: request<
    [payload: ChatAddress & RepeatCommand],
    Answer<{ repeats: Repeat[]; accounts: { id: string; label: string; status: string }[] }>
  >(),

  /** Writes the chat's context page and answers where it is, with the note an editor starts from. */
  chatContextFile: request<
    [payload: ChatAddress],
    Answer<{ path: string; note: string; noteThrough: number }>
  >(),
  chatContextNoteSave: request<
    [payload: ChatAddress & { text: string; basedOnThrough: number }],
    Answer<{ note: boolean; path: string }>
  >(),
  chatContextSummary: request<[payload: ChatAddress], Answer<ContextSummary>>(),
  chatCompactNow: request<[payload: ChatAddress], Answer<{ status: CompactStatus }>>(),
  readMemory: request<[payload: { repoPath: string }], Answer<ProjectMemory>>(),
  /** Without a branch the project's own notes are changed. A list's lines are added; only those in `removed` go. */
  writeMemory: request<
    [payload: { repoPath: string; branchSlug?: string; updates: MemoryUpdates; removed?: MemoryUpdates }],
    Answer<ProjectMemory>
  >(),
  graduateMemory: request<[payload: { repoPath: string; branchSlug: string }], Answer<ProjectMemory>>(),
};

export type MessageAddress = ChatAddress & { messageId: string };

/** Without a limit the whole chat is opened. */
export interface PageOfChat {
  exchangeLimit?: number;
  /** The page ends before this message. */
  beforeMessageId?: string;
  /** The page begins with this message, however many exchanges that makes. */
  fromMessageId?: string;
}

export interface Stopped {
  stopped: boolean;
  /** How many jobs were told to stop. */
  cancelling?: number;
  /** The tab closes when the chat's work is done. */
  deferred?: true;
}

/** Why a message can't be added to the running turn. */
export type NotJoined = "empty" | "no-turn" | "command" | "skill" | "settings" | "closed" | "refused";

export interface ApprovalAnswer {
  chatId: string;
  requestId: string;
  decision: "allow" | "session" | "deny";
  /** Why not. */
  message?: string;
}

/** `dropped`: how many messages went. */
export type Shortened = { chat: ChatRecord; dropped: number };

export type ChangedRow = Answer<{ chat: ChatIndexRow }>;

/** `available` is false, with the reason, for a helper that can't be written to yet. */
export type Mailbox = Answer<{ available: boolean; messages: MailboxMessage[]; error?: string }>;

export type RepeatCommand =
  | { action: "list" }
  | ({ action: "save"; messageId: string; expectedConnectorConnectionIds: string[] } & RepeatRule)
  | { action: "run" | "pause" | "resume" | "remove"; id: string };

export interface ContextSummary {
  window: number;
  used: number;
  rows: { key: ContextPart; tokens: number; exact: boolean }[];
  measuredTurns: number;
  /** The size at which the chat moves to a fresh thread by itself. */
  compactAt: number;
  /** A note is being written. */
  writing: boolean;
  /** The next message opens a fresh thread. */
  fresh: boolean;
  canCompact: boolean;
  answering: boolean;
}

export type CompactStatus =
  | "swapped"
  | "waiting"
  | "busy"
  | "nothing"
  | "not-due"
  | "later"
  | "stopped"
  | "edited"
  | "moved"
  | "failed";

export interface MemoryUpdates {
  rules?: string[];
  conventions?: string[];
  traps?: string[];
  goal?: string;
  deadEnds?: string[];
}
