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
  /** Settings files in a project, or in a clone inside it, that agents obey only with the user's yes. */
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
  /** `isSentAgain`: the removed message is sent again at once, in the same words. */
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
 * How much a stop ends. Each scope includes those before it: "answer" is the answer that is being written,
 * "servers" the chat's servers, which are quickly started again, and "all" whatever the chat has left
 * running, such as a job of hours. Escape never asks for "all". While an answer is being written, every stop
 * ends that answer alone.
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
  /** The user's reason for a no. */
  message?: string;
}

export interface Shortened {
  chat: ChatRecord;
  /** How many messages went. */
  dropped: number;
}
