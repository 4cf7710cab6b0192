/** What a chat holds when it is new, and what an older or hand-written file is taken to hold. */
import { randomInt } from "node:crypto";
import type {
  ChatRecord,
  ChatTotals,
  KeptTalk,
  NewChat,
  SavedAnswer,
  SideAnswer,
  ToldContext,
} from "../../common/contract/records/chat.ts";
import type { Attachment } from "../../common/contract/records/chat-message.ts";
import { normalizeLevel } from "../../common/rules/approvals/agent-approvals.ts";
import { NEW_CHAT } from "../../common/rules/chats/agent-chat-name.ts";
import {
  type Fields,
  fieldsOf,
  isFields,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../common/rules/loose-json.ts";
import { DEFAULT_MODE, resolveModeId } from "../clis/modes/index.ts";
import { revivedCuts } from "./disk/chat-versions.ts";
import { revivedKnowledge } from "./thread-knowledge.ts";

export type NewChatRequest = Omit<NewChat, "repoPath"> &
  Partial<
    Pick<ChatRecord, "title" | "workspaceId" | "contextChatIds" | "bookmarked" | "pinned" | "scheduleId">
  >;

export const newChatId = (now: number): string => `chat-${now.toString(36)}-${randomLetters(5)}`;

/** Takes from the request only what a new chat may be given, whatever else a page put there. */
export function newChat(request: NewChatRequest, now: number): ChatRecord {
  const ultrafast = Boolean(request.ultrafast);
  const reviewerUltrafast = Boolean(request.reviewerUltrafast);
  return {
    id: newChatId(now),
    title: textOf(request.title).trim() || NEW_CHAT,
    agentName: textOf(request.agentName).trim(),
    coderChoiceId: textOf(request.coderChoiceId),
    reviewerChoiceId: textOf(request.reviewerChoiceId),
    coderAuto: request.coderAuto === true,
    reviewerAuto: request.reviewerAuto === true,
    effort: request.effort ?? "",
    reviewerEffort: request.reviewerEffort ?? "",
    fast: Boolean(request.fast) && !ultrafast,
    reviewerFast: Boolean(request.reviewerFast) && !reviewerUltrafast,
    ultrafast,
    reviewerUltrafast,
    mode: resolveModeId(request.mode) || DEFAULT_MODE,
    approvalLevel: normalizeLevel(request.approvalLevel),
    ...worktreeFields(request),
    cwd: textOf(request.cwd),
    branchSlug: textOf(request.branchSlug),
    fullPermissions: request.fullPermissions !== false,
    accountId: textOf(request.accountId),
    env: isFields(request.env) ? request.env : {},
    extraDirs: listOf(request.extraDirs).map(textOf),
    sessionId: "",
    threads: {},
    handoverPending: false,
    contextTokens: 0,
    contextWindow: 0,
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
    contextChatIds: listOf(request.contextChatIds).map(textOf),
    bookmarked: Boolean(request.bookmarked),
    pinned: Boolean(request.pinned),
    ...(request.scheduleId && { scheduleId: request.scheduleId }),
    createdAt: now,
    updatedAt: now,
    messages: [],
    totals: totalsOf({}),
  };
}

/** An example of each field that a chat gets only later, and that the app relies on once it is there. */
const LATER_FIELDS = {
  scheduleId: "",
  threadLogin: "",
  threadAside: "",
  notes: "",
  notesAt: 0,
  savedAnswers: [],
  rewound: [],
  usageTotals: {},
} satisfies Partial<ChatRecord>;

/** A chat file's content as a whole record, or null when it is no chat. Fields this version doesn't know are kept. */
export function revivedChat(stored: unknown): ChatRecord | null {
  if (!isFields(stored) || typeof stored.id !== "string" || !stored.id) return null;
  const later = Object.entries(LATER_FIELDS).filter(([name]) => name in stored);
  const threads = Object.entries(fieldsOf(stored.threads)).filter(([, id]) => typeof id === "string");
  const chat: Fields = {
    ...withDefaults({ ...newChat({}, 0), ...Object.fromEntries(later) }, stored),
    ...worktreeFields(stored),
    ...("knowledge" in stored && { knowledge: revivedKnowledge(stored.knowledge) }),
    ...("sentContext" in stored && { sentContext: toldContexts(fieldsOf(stored.sentContext)) }),
    ...("savedAnswers" in stored && { savedAnswers: savedAnswersOf(stored.savedAnswers) }),
    ...("sideAnswers" in stored && { sideAnswers: recordsOf(stored.sideAnswers).map(sideAnswerOf) }),
    ...("keptTalks" in stored && { keptTalks: keptTalksOf(fieldsOf(stored.keptTalks)) }),
    ...("cuts" in stored && { cuts: revivedCuts(stored.cuts) }),
    extraDirs: listOf(stored.extraDirs).map(textOf),
    contextChatIds: listOf(stored.contextChatIds).map(textOf),
    threads: Object.fromEntries(threads),
    messages: recordsOf(stored.messages).map(revivedMessage),
    totals: totalsOf(fieldsOf(stored.totals)),
  };
  return chat as Fields & ChatRecord;
}

/** The stored record, in which a field that is missing or of another type than the usual one's has the usual value. */
export function withDefaults<Shape extends object>(usual: Shape, stored: Fields): Shape {
  const unusable = Object.entries(usual).filter(([name, value]) => !isLike(stored[name], value));
  return { ...stored, ...Object.fromEntries(unusable) } as Shape;
}

/** Always both names: an older version on the same computer reads only `workspaceId`. */
export function worktreeFields(record: { worktreeId?: unknown; workspaceId?: unknown }) {
  const id = typeof record.worktreeId === "string" ? record.worktreeId : textOf(record.workspaceId);
  return { worktreeId: id, workspaceId: id };
}

export function attachmentsOf(list: unknown): Attachment[] {
  return recordsOf(list)
    .map(({ path, name, plainPath }) => ({
      path: textOf(path),
      name: textOf(name),
      ...(textOf(plainPath) && { plainPath: textOf(plainPath) }),
    }))
    .filter(({ path }) => path);
}

/** Leaves out answers without an id, because the user could never remove them. */
function savedAnswersOf(list: unknown): SavedAnswer[] {
  const usual: SavedAnswer = { id: "", title: "", text: "", model: "", userId: "", at: 0, savedAt: 0 };
  return recordsOf(list)
    .map((saved) => withDefaults(usual, saved))
    .filter(({ id }) => id);
}

function sideAnswerOf(stored: Fields): SideAnswer {
  return withDefaults(
    { id: "", question: "", answer: "", turnId: "", model: "", at: 0, answeredAt: 0 },
    stored,
  );
}

function keptTalksOf(stored: Fields): Record<string, KeptTalk> {
  const usual: KeptTalk = { name: "", text: "" };
  return Object.fromEntries(
    Object.entries(stored).map(([chatId, kept]) => [chatId, withDefaults(usual, fieldsOf(kept))]),
  );
}

export function randomLetters(count: number): string {
  return randomInt(36 ** count)
    .toString(36)
    .padStart(count, "0");
}

function revivedMessage(stored: Fields): Fields {
  // A message of the user's is always a text. If a file gave it another kind, the window wouldn't draw it,
  // and yet it could be sent again.
  const isUsual = stored.role === "user" ? stored.kind === "text" : stored.role && stored.kind;
  if (isUsual && typeof stored.text === "string" && !stored.attachments) return stored;
  return {
    role: "assistant",
    kind: "text",
    ...stored,
    ...(stored.role === "user" && { kind: "text" }),
    text: textOf(stored.text),
    ...("attachments" in stored && { attachments: attachmentsOf(stored.attachments) }),
  };
}

function toldContexts(stored: Fields): Record<string, ToldContext> {
  const untold: ToldContext = { mode: "", full: false, memory: [], runnerInstructionsStamp: "", notesAt: 0 };
  return Object.fromEntries(
    Object.entries(stored).map(([key, told]) => [key, withDefaults(untold, fieldsOf(told))]),
  );
}

function totalsOf({ input, output, costUsd, turns }: Fields): ChatTotals {
  return {
    input: numberOf(input),
    output: numberOf(output),
    costUsd: numberOf(costUsd),
    turns: numberOf(turns),
  };
}

function isLike(value: unknown, usual: unknown): boolean {
  return value !== null && typeof value === typeof usual && Array.isArray(value) === Array.isArray(usual);
}
