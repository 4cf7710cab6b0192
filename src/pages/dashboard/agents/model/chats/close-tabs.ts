/** Closing a tab hides a chat and lets its agent go. The chat stays in the lists, unless it holds nothing at all. */
import { shownName, UNTITLED } from "../../../../../common/rules/chats/agent-chat-name.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../notes.ts";
import { paneForChat } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { type ChatRow, state } from "../state.ts";
import { isAnswering, queueFor } from "../work/send-state.ts";
import { removeChat } from "./chat-changes.ts";
import { addressOf, chatWorktreeId, findChat } from "./listed-chats.ts";
import { draftOf } from "./message-box.ts";
import { openChat } from "./open-chat.ts";
import { closePane } from "./pane-focus.ts";
import { setActiveChatId } from "./selection.ts";
import { rememberClosedTabs, tabMemory, tabsForSpace } from "./tab-memory.ts";

export type CloseDirection = "left" | "right" | "others" | "all";

export function stripChatIds(): string[] {
  return tabsForSpace(state.activeSpaceId).map(({ id }) => id);
}

export function tabsToClose(chatId: string, direction: CloseDirection): string[] {
  const strip = stripChatIds();
  const at = strip.indexOf(chatId);
  if (at < 0) return [];
  const [left, right] = [strip.slice(0, at), strip.slice(at + 1)];
  return { left, right, others: [...left, ...right], all: strip }[direction];
}

export function closeTab(chatId: string): Promise<void> {
  return close([chatId], chatId);
}

export function closeTabs(chatId: string, direction: CloseDirection): Promise<void> {
  return close(tabsToClose(chatId, direction), chatId);
}

export const NO_CLOSED_TABS = "No closed tabs in this project.";

/** The chat whose tab was closed last in the place on screen. */
export function lastClosedChat(): ChatRow | null {
  const isHere = (row: ChatRow | null) =>
    row?.spaceId === state.activeSpaceId && chatWorktreeId(row) === (state.activeWorktreeId ?? "");
  return [...tabMemory.closedChatIds].map(findChat).findLast(isHere) ?? null;
}

export async function reopenClosedTab(): Promise<void> {
  const chat = lastClosedChat();
  if (chat) await openChat(chat.id);
  else flashNote(NO_CLOSED_TABS);
}

/**
 * Closes the tabs of the chats in `asked`. If the open chat is one of them, another tab opens: `nearId` if it
 * stays, else the next one to its right, else to its left.
 */
async function close(asked: string[], nearId: string): Promise<void> {
  const stopped = await Promise.all(asked.map(stopChatForClose));
  const chatIds = asked.filter((_, at) => stopped[at]);
  if (chatIds.length === 0) return;

  const strip = stripChatIds();
  const at = strip.indexOf(nearId);
  const nearest = [...strip.slice(at), ...strip.slice(0, at).reverse()].find((id) => !chatIds.includes(id));
  rememberClosedTabs(chatIds);
  for (const pane of chatIds.flatMap((chatId) => paneForChat(chatId) ?? [])) closePane(pane);
  redraw.all();
  if (state.activeChatId && chatIds.includes(state.activeChatId)) {
    if (nearest) await openChat(nearest);
    else setActiveChatId(null);
  }
  for (const chatId of chatIds) if (await isBlank(chatId)) await removeChat(chatId);
}

/** Lets the chat's agent go. An agent that is at work finishes first. */
async function stopChatForClose(chatId: string): Promise<boolean> {
  const { closingChatIds } = tabMemory;
  if (closingChatIds.has(chatId)) return false;
  const address = addressOf(chatId);
  if (!address) {
    flashNote("Could not find this chat's project.", "error");
    return false;
  }
  closingChatIds.add(chatId);
  redraw.lists();
  const answer = await answerOf(window.zpAgent.chatStop({ ...address, closeTab: true }));
  closingChatIds.delete(chatId);
  redraw.lists();
  if (!answer.ok) flashNote(answer.error || "Could not stop this chat's processes.", "error");
  return answer.ok;
}

/** The row may be behind the disk, so the main process has the last word. Any doubt keeps the chat. */
async function isBlank(chatId: string): Promise<boolean> {
  const address = addressOf(chatId);
  if (!address || !looksBlank(chatId)) return false;
  const [opened, variables] = await Promise.all([
    answerOf(window.zpAgent.chatOpen({ ...address, exchangeLimit: 1 })),
    answerOf(window.zpAgent.envList(address)),
  ]);
  if (!opened.ok || !variables.ok) return false;
  const { messages, notes = "" } = opened.chat;
  return messages.length + notes.trim().length + variables.vars.length === 0 && looksBlank(chatId);
}

function looksBlank(chatId: string): boolean {
  const chat = findChat(chatId);
  if (!chat || shownName(chat) !== UNTITLED || !tabMemory.closedChatIds.has(chatId)) return false;
  const { text, attachments, pastes } = draftOf(chatId);
  const held = [text.trim(), attachments, pastes, queueFor(chatId), chat.contextChatIds];
  const isKept = chat.bookmarked || chat.pinned || chat.messageCount > 0 || isAnswering(chatId);
  return !isKept && held.every(({ length }) => length === 0);
}
