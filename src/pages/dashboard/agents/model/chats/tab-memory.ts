/**
 * Each place (a project's top level, or one of its rows) has a strip of chats. This is what the user did to the strips
 * and where they were last, kept across restarts. Entries of places and chats that are gone match nothing, and stay.
 */
import { fieldsOf } from "../../../../../common/rules/loose-json.ts";
import { readStoredJson, writeStoredJson } from "../../../../shared/page-store.ts";
import { ownState } from "../own-state.ts";
import { findSpace, findWorktree } from "../projects/project-tree.ts";
import { type ChatRow, state } from "../state.ts";
import { texts, textsByKey } from "../stored-values.ts";
import { chatsForSpace, chatWorktreeId } from "./listed-chats.ts";

const CLOSED_TABS_KEY = "tamsel_agent_closed_tabs";
const TAB_ORDER_KEY = "tamsel_agent_tab_order";
const LAST_CHAT_KEY = "tamsel_agent_last_chat";
const LAST_WORKTREE_KEY = "tamsel_agent_last_worktree";
const RECENT_CHATS_KEY = "tamsel_agent_recent_chats";

export const MAX_RECENT_CHATS = 50;

export const tabMemory = ownState(() => ({
  closedChatIds: new Set<string>(),
  /** The chats whose tabs close as soon as the main process has let their agents go. */
  closingChatIds: new Set<string>(),
  tabOrder: {} as Record<string, string[]>,
  lastChatByPlace: {} as Record<string, string>,
  lastWorktreeBySpace: {} as Record<string, string>,
  recentChatIds: [] as string[],
}));

export function loadTabMemory(): void {
  const orders = Object.entries(fieldsOf(readStoredJson(TAB_ORDER_KEY)));
  tabMemory.tabOrder = Object.fromEntries(orders.map(([key, ids]) => [key, texts(ids)]));
  tabMemory.closedChatIds = new Set(texts(readStoredJson(CLOSED_TABS_KEY)));
  tabMemory.lastChatByPlace = textsByKey(readStoredJson(LAST_CHAT_KEY));
  tabMemory.lastWorktreeBySpace = textsByKey(readStoredJson(LAST_WORKTREE_KEY));
  tabMemory.recentChatIds = asRecent(texts(readStoredJson(RECENT_CHATS_KEY)));
}

/** The open tabs of the project's row on screen: in the order they were dragged into, else the oldest first. */
export function tabsForSpace(spaceId: string | null): ChatRow[] {
  const rowId = state.activeWorktreeId ?? "";
  const open = chatsForSpace(spaceId)
    .filter((chat) => chatWorktreeId(chat) === rowId && !tabMemory.closedChatIds.has(chat.id))
    .sort((one, other) => one.createdAt - other.createdAt);
  const dragged = new Map(tabMemory.tabOrder[tabOrderKey(spaceId)]?.map((id, index) => [id, index]));
  const rank = (chat: ChatRow) => dragged.get(chat.id) ?? Number.MAX_SAFE_INTEGER;
  return withForksAfterSources(open).sort((one, other) => rank(one) - rank(other));
}

/**
 * The chat to show on arriving at the project's row on screen. A chat that came with the project's folder is
 * shown only when the user opens it.
 */
export function chatToResume(spaceId: string | null): ChatRow | null {
  const tabs = tabsForSpace(spaceId);
  const lastId = tabMemory.lastChatByPlace[tabOrderKey(spaceId)];
  return tabs.find((chat) => chat.id === lastId) ?? tabs.findLast(({ isForeign }) => !isForeign) ?? null;
}

/** Null is the project's top level. */
export function worktreeToResume(spaceId: string | null): string | null {
  return findWorktree(findSpace(spaceId), tabMemory.lastWorktreeBySpace[spaceId ?? ""])?.id ?? null;
}

/** Under the chat's own place, which need not be the one on screen. */
export function rememberLastChat(chat: ChatRow | null): void {
  if (!chat) return;
  const rowId = chatWorktreeId(chat);
  const key = tabOrderKey(chat.spaceId, rowId);
  rememberLastWorktree(chat.spaceId, rowId);
  if (tabMemory.lastChatByPlace[key] === chat.id) return;
  tabMemory.lastChatByPlace[key] = chat.id;
  writeStoredJson(LAST_CHAT_KEY, tabMemory.lastChatByPlace);
}

export function rememberLastWorktree(spaceId: string, rowId: string): void {
  if (tabMemory.lastWorktreeBySpace[spaceId] === rowId) return;
  tabMemory.lastWorktreeBySpace[spaceId] = rowId;
  writeStoredJson(LAST_WORKTREE_KEY, tabMemory.lastWorktreeBySpace);
}

export function noteChatViewed(chatId: string): void {
  window.dispatchEvent(new Event("tamsel:chat-shown"));
  if (tabMemory.recentChatIds[0] === chatId) return;
  tabMemory.recentChatIds = asRecent([chatId, ...tabMemory.recentChatIds]);
  writeStoredJson(RECENT_CHATS_KEY, tabMemory.recentChatIds);
}

/** A closed tab loses the place that it was dragged to, and comes back at the end. */
export function rememberClosedTabs(chatIds: string[]): void {
  for (const chatId of chatIds) tabMemory.closedChatIds.add(chatId);
  writeStoredJson(CLOSED_TABS_KEY, [...tabMemory.closedChatIds]);
  const dragged = tabMemory.tabOrder[tabOrderKey(state.activeSpaceId)];
  if (dragged) saveTabOrder(dragged.filter((chatId) => !chatIds.includes(chatId)));
}

/** Whether a chat's tab is closed or closing. Its queued messages are then not sent. */
export function tabIsClosed(chatId: string): boolean {
  return tabMemory.closedChatIds.has(chatId) || tabMemory.closingChatIds.has(chatId);
}

/** Takes a chat off the closed tabs. Returns whether it was among them. */
export function forgetClosedTab(chatId: string): boolean {
  const wasClosed = tabMemory.closedChatIds.delete(chatId);
  if (wasClosed) writeStoredJson(CLOSED_TABS_KEY, [...tabMemory.closedChatIds]);
  return wasClosed;
}

/** Stores the order of the tab strip that is on screen. */
export function saveTabOrder(chatIds: string[]): void {
  tabMemory.tabOrder[tabOrderKey(state.activeSpaceId)] = chatIds;
  writeStoredJson(TAB_ORDER_KEY, tabMemory.tabOrder);
}

function tabOrderKey(spaceId: string | null, rowId = state.activeWorktreeId): string {
  return `${spaceId}::${rowId ?? ""}`;
}

function asRecent(chatIds: string[]): string[] {
  return [...new Set(chatIds)].filter(Boolean).slice(0, MAX_RECENT_CHATS);
}

/**
 * Puts each fork behind the chat that it was made from. That one is the last of the fork's context chats:
 * those before it were already the source's own.
 */
function withForksAfterSources(chats: ChatRow[]): ChatRow[] {
  const ids = new Set(chats.map((chat) => chat.id));
  const sourceOf = (chat: ChatRow) => chat.contextChatIds.findLast((id) => ids.has(id));
  const forks = new Set(chats.filter(sourceOf));
  const placed = new Set<ChatRow>();
  const place = (chat: ChatRow) => {
    if (placed.has(chat)) return;
    placed.add(chat);
    for (const fork of forks) if (sourceOf(fork) === chat.id) place(fork);
  };
  for (const chat of chats) if (!forks.has(chat)) place(chat);
  // Chats that name each other have no source to follow.
  for (const fork of forks) place(fork);
  return [...placed];
}
