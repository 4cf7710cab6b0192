import type { Answer, Cancelable, Done, Refusal } from "./answers.ts";
import { push, request } from "./operations.ts";
import type {
  ChatAddress,
  ChatIndexRow,
  ChatRecord,
  ComposerSettings,
  ListedChat,
  NewChat,
  OpenedChat,
  SavedAnswer,
} from "./records/chat.ts";
import type { ChatEvent } from "./records/chat-event.ts";
import type { ChatProperties, ProjectProperties } from "./records/usage.ts";

/** Chats as they are saved, and the news of them. */
export const chatOperations = {
  chatList: request<[payload: { repoPath: string }], Answer<{ chats: ListedChat[] }>>(),
  /** What has become of a project's chats behind the app's back. */
  chatTrouble: request<[payload: { repoPath: string }], Answer<ChatTrouble>>(),
  /** Restores chats that their project has lost. Answers how many came back. */
  bringChatsBack: request<[payload: { repoPath: string; chatIds: string[] }], Answer<{ chats: number }>>(),
  chatsInGitSeen: request<[payload: { repoPath: string }], Done>(),
  chatCreate: request<[payload: NewChat], Answer<{ chat: ChatRecord }>>(),
  chatOpen: request<[payload: ChatAddress & PageOfChat], Answer<{ chat: OpenedChat }>>(),
  /** For a page that begins to listen. All `ChatStates` of all chats follow as events. */
  chatCatchUp: request<[], Done>(),
  /** `ifLost`: delete the chat only if its project has lost it. */
  chatDelete: request<[payload: ChatAddress & { ifLost?: boolean }], Done>(),
  chatRename: request<[payload: ChatAddress & { agentName: string }], ChangedRow>(),
  chatBookmark: request<[payload: ChatAddress & { bookmarked: boolean }], ChangedRow>(),
  chatPin: request<[payload: ChatAddress & { pinned: boolean }], ChangedRow>(),
  chatSetModels: request<[payload: ChatAddress & Partial<ComposerSettings>], ChangedRow>(),
  /** `max`: how much of the notes the agent is handed, in characters. */
  chatNotes: request<[payload: ChatAddress], Answer<{ notes: string; max: number }>>(),
  chatSetNotes: request<[payload: ChatAddress & { notes: string }], Answer<{ hasNotes: boolean }>>(),
  /** `busy`: the chat is answering and stays where it is. */
  chatMove: request<
    [payload: ChatAddress & { worktreeId: string; cwd: string; branchSlug: string }],
    { ok: true; chat: ChatIndexRow } | (Refusal & { busy?: true })
  >(),
  chatMarkRead: request<[payload: ChatAddress & { at?: number }], ChangedRow>(),
  /**
   * `forkOf`: the chat that this one was just forked from. What the context chats have said by now is then
   * kept with the fork, whatever becomes of them.
   */
  chatSetContext: request<
    [payload: ChatAddress & { contextChatIds: string[]; forkOf?: string }],
    { ok: boolean }
  >(),
  chatExport: request<
    [payload: ChatAddress & { mode: "full" | "summary" }],
    Answer<{ text: string; cached?: true }>
  >(),
  chatSaveExport: request<
    [payload: { filename?: string; text: string; title?: string }],
    Cancelable<{ path: string }>
  >(),
  chatProperties: request<[payload: ChatAddress], Answer<{ properties: ChatProperties }>>(),
  projectProperties: request<
    [payload: { repoPath: string; chatIds: string[] }],
    Answer<{ properties: ProjectProperties }>
  >(),
  chatSavedAnswer: request<
    [payload: ChatAddress & SavedAnswerChange],
    Answer<{ savedAnswers: SavedAnswer[] }>
  >(),
  onChatEvent: push<ChatEvent>(),
  /** A project's index was damaged, and has been made again from all of its chats. */
  onChatListRebuilt: push<{ repoPath: string }>(),
};

export interface ChatTrouble {
  lost: LostChat[];
  /** Git tracks the chats, and the user has not been told yet. */
  isInGit: boolean;
}

/** A chat whose file can't be read, or is gone although nobody has deleted the chat in the app. */
export interface LostChat {
  id: string;
  title: string;
  /** Why the file can't be read, as a sentence. Empty when the file is gone. */
  reason: string;
  /** The app has a copy of the chat to restore it from. */
  canComeBack: boolean;
}

export type MessageAddress = ChatAddress & { messageId: string };

/** Without a limit the whole chat is opened. */
export interface PageOfChat {
  exchangeLimit?: number;
  /** The page ends before this message. */
  beforeMessageId?: string;
  /** The page begins with this message, however many exchanges that makes. */
  fromMessageId?: string;
}

export type ChangedRow = Answer<{ chat: ChatIndexRow }>;

export type SavedAnswerChange =
  | ({ action: "save" } & Pick<SavedAnswer, "id" | "text"> &
      Partial<Pick<SavedAnswer, "model" | "userId" | "at">>)
  | { action: "remove"; id: string }
  | { action: "rename"; id: string; title: string };
