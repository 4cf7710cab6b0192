/** The Agents view's one record of what it knows. Who changes it asks `redraw` for what has to be drawn again. */
import type {
  AgentCli,
  EffortLadder,
  ListedModel,
  LoginStatus,
  ModelCatalog,
} from "../../../contract/records/agents.ts";
import type { ComposerSettings, ListedChat } from "../../../contract/records/chat.ts";
import type { LiveReview } from "../../../contract/records/chat-event.ts";
import type { Attachment } from "../../../contract/records/chat-message.ts";
import type { ChatProcesses, WaitItem } from "../../../contract/records/chat-work.ts";
import type { ProjectSpace } from "../../../contract/records/project.ts";
import { createComposerState } from "../composer/composer-state.ts";
import { createConversationState } from "../conversation/conversation-state.ts";
import { createSidebarState } from "../sidebar/sidebar-state.ts";
import { ChatBodyCache } from "./chats/chat-cache.ts";
import type { LiveTurn } from "./live/live-turn.ts";
import { paneSlots } from "./panes.ts";
import type { ComposerMessage, Draft, HeldPaste } from "./sending/unsent.ts";

/** A chat in the lists, with the project it was read from. */
export type ChatRow = ListedChat & { spaceId: string };

/** What the person has done so far on an approval card. */
export interface ApprovalDraft {
  /** An answer is on its way to the main process. */
  sending: boolean;
  /** The form for the reason is open. */
  denying: boolean;
  reason: string;
  /** The options chosen for each question, in the order they were chosen. */
  answers: Map<string, string[]>;
}

/** Projects, and which of their chats are listed. */
function lists() {
  return {
    spaces: [] as ProjectSpace[],
    expandedSpaces: new Set<string>(),
    /** What the Current list is limited to. Without a row it is the whole project. */
    listScope: null as { spaceId: string; worktreeId: string | null } | null,
    agentListView: "current" as "current" | "active" | "all",
    /** Every chat of every project, the one last talked to first. */
    chats: [] as ChatRow[],
    /** Projects whose chats could not be read the last time. Their earlier rows stay in `chats`. */
    chatListErrors: [] as ProjectSpace[],
    closedChatIds: new Set<string>(),
    tabOrder: {} as Record<string, string[]>,
    lastChatByPlace: {} as Record<string, string>,
    lastWorktreeBySpace: {} as Record<string, string>,
    recentChatIds: [] as string[],
    /** What Git last said about each folder. */
    folderBranches: new Map<string, { branch: string; askedAt: number; asking: boolean }>(),
  };
}

/** These hold the focused pane's values, except while another pane is being drawn: see `inPane`. */
function onScreen() {
  return {
    activeSpaceId: null as string | null,
    activeWorktreeId: null as string | null,
    activeChatId: null as string | null,
    /** The chat whose draft the message box holds. */
    draftChatId: "",
    attachments: [] as Attachment[],
    pastes: [] as HeldPaste[],
  };
}

/** What runs, by chat. */
function running() {
  return {
    streamingByChat: new Map<string, LiveTurn>(),
    answering: new Set<string>(),
    /** How many sends of this window still wait for their answer. Their return ends the turn, not a missed event. */
    sendsInFlight: new Map<string, number>(),
    /** When the work began, as the main process last said; 0 when idle. It is newer than the chat's row. */
    activityByChat: new Map<string, number>(),
    /** A finished turn left a job running. Newer than the chat's row too. */
    jobRunningByChat: new Map<string, boolean>(),
    backgroundWaitByChat: new Map<string, WaitItem[]>(),
    /** The model is idle and only a job runs, so a message goes through at once. */
    jobWaiting: new Set<string>(),
    jobSending: new Set<string>(),
    /** Stopped in order to send the next message at once. */
    steering: new Set<string>(),
    /** A turn that this window didn't send ended well, and messages wait behind it. */
    completedQueues: new Set<string>(),
    processesByChat: new Map<string, ChatProcesses>(),
    stoppingChats: new Set<string>(),
    /** Stopped, and the turn's end has not come yet: the timer that gives up on it. */
    stopRequested: new Map<string, number>(),
    reviewLiveByChat: new Map<string, LiveReview & { anchorId: string }>(),
  };
}

/** What waits to be sent, by chat. */
function composing() {
  return {
    /** Never an empty one. */
    drafts: new Map<string, Draft>(),
    /** Oldest first. */
    queued: new Map<string, ComposerMessage[]>(),
    suggestions: new Map<string, { text: string; afterMessageId: string }>(),
    /** So that a read which began before a change can't bring the older settings back. */
    settingsChanged: new Map<string, { at: number; values: Partial<ComposerSettings> }[]>(),
    takenSuggestion: null as { chatId: string; text: string } | null,
    composer: createComposerState(),
  };
}

/** What a redraw of the conversation must not undo. */
function reading() {
  return {
    /** The chat whose next draw goes to the newest line, wherever the reader is. */
    forceScroll: null as string | null,
    /** The chat whose next move to the newest line glides. */
    glideFor: null as string | null,
    /** Folds that the person opened or shut by hand. */
    toolGroupOpen: new Map<string, boolean>(),
    /** Code blocks switched to one row per line, each as its fence word, a line feed and its code. */
    unwrappedCode: new Set<string>(),
    /** By request id. */
    approvalDrafts: new Map<string, ApprovalDraft>(),
    /** The closing messages of turns that another message cut short. Their work stays unfolded. */
    steeredTurns: new Set<string>(),
    /** Messages that came live and have not made their entrance yet. */
    arriving: new Set<string>(),
    /** What each running helper last said it was doing, by its message. */
    agentDoing: new Map<string, string>(),
  };
}

function models() {
  return {
    modelChoices: [] as ListedModel[],
    modelsLoading: false,
    modelCatalogError: "",
    /** Of every model listed since the page loaded, by choice id. */
    effortLadders: new Map<string, EffortLadder>(),
    effortByCli: {} as Partial<ModelCatalog["effortByCli"]>,
    loginsByCli: new Map<AgentCli, LoginStatus[]>(),
  };
}

/** Copies of the switches in Settings, each at its default until it has been read. */
function switches() {
  return {
    selectionCopy: true,
    sendNow: false,
    codeChanges: true,
    newButton: true,
    modePicker: true,
    approvalPicker: false,
  };
}

export function initialState() {
  return {
    ...lists(),
    ...onScreen(),
    ...running(),
    ...composing(),
    ...reading(),
    ...models(),
    ...switches(),
    /** Why the view could not start, for the chat pane to say; empty when it did. */
    startFailure: "",
    sidebar: createSidebarState(),
    conversation: createConversationState(),
    chatById: new ChatBodyCache({ keep: isInUse }),
  };
}

export type AgentsViewState = ReturnType<typeof initialState>;

export const state: AgentsViewState = initialState();

/** Until the chats have been read, or the start has failed, whatever says that there are none would be wrong. */
export function viewHasStarted(): boolean {
  return state.conversation.listReads.taken > 0 || state.startFailure !== "";
}

/** A body that is on screen or about to change stays loaded, however many others there are. */
function isInUse(chatId: string): boolean {
  return (
    chatId === state.activeChatId ||
    paneSlots.panes.some((pane) => pane.chatId === chatId || pane.shownChatId === chatId) ||
    state.streamingByChat.has(chatId) ||
    state.reviewLiveByChat.has(chatId) ||
    state.sendsInFlight.has(chatId)
  );
}
