import type { Answer, Done } from "./answers.ts";
import type { MessageAddress } from "./chats.ts";
import { push, request } from "./operations.ts";
import type {
  BroughtSettings,
  ChatAddress,
  ChatRecord,
  ChatSendRequest,
  ChatWords,
  ComposerSettings,
  SideAnswer,
  SideReply,
  TurnOutcome,
} from "./records/chat.ts";
import type { ChatProcesses } from "./records/chat-work.ts";
import type { LoginMove } from "./records/clis.ts";

/** A chat's turns: a message from the send to its end, and what is asked while it runs. */
export const turnOperations = {
  /** Answers only when the whole turn is over. */
  chatSend: request<[payload: ChatSendRequest], TurnOutcome>(),
  /** What agents obey in a project, or in a clone that lies in it, only with the user's yes. */
  settingsBrought: request<[payload: { repoPath: string; cwd: string }], Answer<BroughtSettings>>(),
  /** The user's answer for a folder. It holds until they give another. */
  useSettings: request<[payload: { folder: string; areUsed: boolean }], Done>(),
  /** Starts the chat's agent process while the user types. */
  chatPrewarm: request<
    [payload: ChatAddress & { settings?: Partial<ComposerSettings> }],
    { ok: true; starting: true } | { ok: false; skipped: string }
  >(),
  chatRunning: request<[], Answer<{ chatIds: string[] }>>(),
  chatStop: request<[payload: ChatAddress & { closeTab?: boolean; ends?: StopScope }], Answer<Stopped>>(),
  chatReopen: request<[payload: { chatId: string }], Done>(),
  chatJoin: request<[payload: ChatWords & { id: string }], { ok: true } | { ok: false; reason: NotJoined }>(),
  chatJoinCancel: request<
    [payload: { chatId: string; id: string }],
    { ok: true } | { ok: false; reason: "gone" | "read" }
  >(),
  chatApproval: request<[payload: ApprovalAnswer], Done>(),
  chatProcesses: request<[payload: ChatAddress], Answer<ChatProcesses>>(),
  /** `isSentAgain` when the message that goes comes back at once, in the same words. */
  chatRewind: request<[payload: MessageAddress & { isSentAgain?: boolean }], Answer<Shortened>>(),
  chatDeleteExchange: request<[payload: MessageAddress], Answer<Shortened>>(),
  chatSideAsk: request<[payload: ChatAddress & { askId: string; text: string }], SideReply>(),
  chatSideCancel: request<[payload: { askId: string }], Done>(),
  chatSideSave: request<
    [payload: ChatAddress & { entry: SideAnswer }],
    Answer<{ sideAnswers: SideAnswer[] }>
  >(),
  onLoginChanged: push<LoginMove>(),
};

/**
 * How much a stop ends, each with what stands before it: the answer that is being written, the chat's servers, which are
 * started again in a moment, and all that it has left running, such as a job of hours. That is for the Stop button alone,
 * and while an answer is being written, any stop ends no more than that.
 */
export type StopScope = "answer" | "servers" | "all";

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

export interface Shortened {
  chat: ChatRecord;
  /** How many messages went. */
  dropped: number;
}
