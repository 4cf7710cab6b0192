/** Projects, chats and messages for tests, with everything filled in that the test doesn't care about. */
import type { ChatRecord, ListedChat } from "../../../src/common/contract/records/chat.ts";
import type {
  AnswerMessage,
  ChatMessage,
  ClosingMessage,
  ToolMessage,
  UserMessage,
} from "../../../src/common/contract/records/chat-message.ts";
import type { ProjectSpace } from "../../../src/common/contract/records/project.ts";

const newId = (kind: string) => `${kind}-${crypto.randomUUID().slice(0, 13)}`;
const saved = (text: string) => ({ id: newId("m"), text, at: Date.now() });

export function project(name: string, more: Partial<ProjectSpace> = {}): ProjectSpace {
  return { id: `space-${name}`, name, path: `/work/${name}`, branch: "main", extraDirs: [], ...more };
}

export function user(text: string, more: Partial<UserMessage> = {}): UserMessage {
  return { ...saved(text), role: "user", kind: "text", ...more };
}

export function said(text: string, more: Partial<AnswerMessage> = {}): AnswerMessage {
  return { ...saved(text), role: "assistant", kind: "text", ...more };
}

export function tool(name: string, text: string, more: Partial<ToolMessage> = {}): ToolMessage {
  return { ...saved(text), role: "assistant", kind: "tool", name, ...more };
}

export function closing(more: Partial<ClosingMessage> = {}): ClosingMessage {
  return { ...saved(""), role: "assistant", kind: "meta", durationMs: 4200, ...more };
}

/** A question, its answer and the closing row. */
export function exchange(question: string, answer: string): ChatMessage[] {
  return [user(question), said(answer), closing()];
}

export function chatRecord(more: Partial<ChatRecord> = {}): ChatRecord {
  return {
    id: newId("chat"),
    title: "",
    agentName: "Untitled",
    coderChoiceId: "claude:opus",
    reviewerChoiceId: "",
    coderAuto: false,
    reviewerAuto: false,
    effort: "",
    reviewerEffort: "",
    fast: false,
    reviewerFast: false,
    ultrafast: false,
    reviewerUltrafast: false,
    mode: "build",
    accountId: "",
    approvalLevel: "full",
    worktreeId: "",
    workspaceId: "",
    cwd: "",
    branchSlug: "",
    contextTokens: 0,
    contextWindow: 0,
    contextChatIds: [],
    bookmarked: false,
    pinned: false,
    createdAt: Date.now(),
    updatedAt: Date.now(),
    totals: { input: 0, output: 0, costUsd: 0, turns: 0 },
    messages: [],
    fullPermissions: true,
    env: {},
    extraDirs: [],
    sessionId: "",
    threads: {},
    handoverPending: false,
    summary: "",
    summaryStamp: "",
    contextNote: "",
    contextNoteThrough: 0,
    contextNoteAt: 0,
    contextNoteBy: "",
    contextSwapReady: false,
    contextSeedPending: false,
    contextNoteNotify: false,
    compactSummary: "",
    compactedAt: 0,
    ...more,
  };
}

/** The chat as its project's list has it. */
export function listed({ messages, ...chat }: ChatRecord, more: Partial<ListedChat> = {}): ListedChat {
  const last = messages.findLast((message) => message.kind === "text" || message.kind === "error");
  return {
    ...chat,
    title: chat.title || (messages[0]?.text ?? ""),
    scheduleId: chat.scheduleId ?? "",
    category: chat.category ?? "",
    readAt: chat.readAt ?? 0,
    messageCount: messages.length,
    hasNotes: false,
    lastRole: last?.role ?? "",
    lastKind: last?.kind ?? "",
    lastAt: last?.at ?? 0,
    question: "",
    lastLine: last?.text.split("\n").at(-1) ?? "",
    unfinishedAt: 0,
    changes: { added: 0, removed: 0 },
    activeStartedAt: 0,
    ...more,
  };
}
