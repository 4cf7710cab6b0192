/** What a chat holds when it is new, and what an older or hand-written file is taken to hold. */
import { randomInt } from "node:crypto";
import type { ChatRecord, ChatTotals, NewChat } from "../../contract/records/chat.ts";
import { normalizeLevel } from "../../rules/agent-approvals.ts";
import { NEW_CHAT } from "../../rules/agent-chat-name.ts";
import {
  type Fields,
  fieldsOf,
  isFields,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../rules/loose-json.ts";
import { DEFAULT_MODE, resolveModeId } from "../modes/index.ts";

export type ChatWish = Omit<NewChat, "repoPath"> &
  Partial<
    Pick<ChatRecord, "title" | "workspaceId" | "contextChatIds" | "bookmarked" | "pinned" | "scheduleId">
  >;

/** Takes of the wish only what a new chat may be given, whatever else a page put there. */
export function newChat(wish: ChatWish, now: number): ChatRecord {
  // Worked out first because the faster setting wins: a wish with both fast and ultrafast gives
  // fast false and ultrafast true. The reviewer's pair follows the same rule on its own.
  const ultrafast = Boolean(wish.ultrafast);
  const reviewerUltrafast = Boolean(wish.reviewerUltrafast);
  return {
    id: `chat-${now.toString(36)}-${randomLetters(5)}`,
    title: textOf(wish.title).trim() || NEW_CHAT,
    agentName: textOf(wish.agentName).trim(),
    coderChoiceId: textOf(wish.coderChoiceId),
    reviewerChoiceId: textOf(wish.reviewerChoiceId),
    coderAuto: wish.coderAuto === true,
    reviewerAuto: wish.reviewerAuto === true,
    effort: wish.effort ?? "",
    reviewerEffort: wish.reviewerEffort ?? "",
    fast: Boolean(wish.fast) && !ultrafast,
    reviewerFast: Boolean(wish.reviewerFast) && !reviewerUltrafast,
    ultrafast,
    reviewerUltrafast,
    mode: resolveModeId(wish.mode) || DEFAULT_MODE,
    approvalLevel: normalizeLevel(wish.approvalLevel),
    ...worktreeFields(wish),
    cwd: textOf(wish.cwd),
    branchSlug: textOf(wish.branchSlug),
    fullPermissions: wish.fullPermissions !== false,
    accountId: textOf(wish.accountId),
    env: isFields(wish.env) ? wish.env : {},
    extraDirs: listOf(wish.extraDirs).map(textOf),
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
    contextChatIds: listOf(wish.contextChatIds).map(textOf),
    bookmarked: Boolean(wish.bookmarked),
    pinned: Boolean(wish.pinned),
    ...(wish.scheduleId && { scheduleId: wish.scheduleId }),
    createdAt: now,
    updatedAt: now,
    messages: [],
    totals: totalsOf({}),
  };
}

/** A chat file's content as a whole record, or null when it is no chat. Fields this version doesn't know are kept. */
export function revivedChat(stored: unknown): ChatRecord | null {
  // The id is the one field that can't be made up; everything else has a default to fall back on.
  if (!isFields(stored) || typeof stored.id !== "string" || !stored.id) return null;
  // An empty new chat serves as the pattern. Each field whose stored value is missing or of
  // another type takes the default, so a title of 5 becomes the usual name and a createdAt that is
  // absent becomes 0. Only the outer type is compared, not what a list or object contains.
  const unusable = Object.entries(newChat({}, 0)).filter(([name, usual]) => !isLike(stored[name], usual));
  // The order matters: defaults cover the unusable fields, and the later lines cover both. A file
  // with only a workspaceId gets an empty worktreeId among the defaults, which worktreeFields then
  // replaces with the stored id.
  const chat: Fields = {
    ...stored,
    ...Object.fromEntries(unusable),
    ...worktreeFields(stored),
    messages: recordsOf(stored.messages).map(revivedMessage),
    totals: totalsOf(fieldsOf(stored.totals)),
  };
  return chat as Fields & ChatRecord;
}

/** Always both names: an older version on the same computer reads only `workspaceId`. */
export function worktreeFields(record: { worktreeId?: unknown; workspaceId?: unknown }) {
  // A worktreeId that is a string wins even when it is empty; workspaceId counts only without one.
  const id = typeof record.worktreeId === "string" ? record.worktreeId : textOf(record.workspaceId);
  return { worktreeId: id, workspaceId: id };
}

/**
 * Digits and small letters, evenly spread. For a count of 5 the number is below 60,466,176, and
 * padding keeps the length: 35 becomes "0000z". A count above 9 would exceed the range that
 * randomInt accepts.
 */
export function randomLetters(count: number): string {
  return randomInt(36 ** count)
    .toString(36)
    .padStart(count, "0");
}

/**
 * A complete message is passed on as the same object. Otherwise the stored fields go over the
 * default role and kind, and the text goes last so that it can't be overwritten by an unusable
 * one.
 */
function revivedMessage(stored: Fields): Fields {
  if (stored.role && stored.kind && typeof stored.text === "string") return stored;
  return { role: "assistant", kind: "text", ...stored, text: textOf(stored.text) };
}

/**
 * Picks these four by name, so other stored totals are dropped, unlike unknown fields of the chat
 * itself.
 */
function totalsOf({ input, output, costUsd, turns }: Fields): ChatTotals {
  return {
    input: numberOf(input),
    output: numberOf(output),
    costUsd: numberOf(costUsd),
    turns: numberOf(turns),
  };
}

/**
 * Both null and lists have the type "object", so without the extra checks either would pass for a
 * field such as env.
 */
function isLike(value: unknown, usual: unknown): boolean {
  return value !== null && typeof value === typeof usual && Array.isArray(value) === Array.isArray(usual);
}
