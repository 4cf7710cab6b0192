/** How a chat comes to stand beside the others: by a menu, by a drag, or from the last run of the app. */
import { fieldsOf } from "../../../../../common/rules/loose-json.ts";
import { readStored, readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import { flashNote } from "../notes.ts";
import { ownState } from "../own-state.ts";
import { isSplit, type Pane, paneForChat, paneSlots } from "../panes.ts";
import { state } from "../state.ts";
import { texts } from "../stored-values.ts";
import { loadChat } from "./chat-loading.ts";
import { findChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";
import { openChat } from "./open-chat.ts";
import { closePane, focusPane, notePaneCount } from "./pane-focus.ts";
import { setActiveChatId } from "./selection.ts";
import { tabMemory } from "./tab-memory.ts";

export const SPLIT_MAX = 4;
const PANES_KEY = "tamsel_agent_split_panes";
const UNREADABLE = "That chat could not be opened.";

const split = ownState(() => ({
  /** Until the stored panes are back, the one pane of the start must not be stored over them. */
  isRestored: false,
}));

let openPane: (chatId: string | null) => Pane;

/** Called once at start-up, with the function that builds a pane. */
export function buildPanesWith(builder: typeof openPane): void {
  openPane = builder;
}

/** The chat takes the focus. With no room for another pane, it takes the place of the focused pane's chat. */
export async function openInSplit(chatId: string, replacing?: Pane): Promise<void> {
  if (!paneForChat(chatId)) {
    if (replacing) focusPane(replacing);
    else if (paneSlots.panes.length < SPLIT_MAX && (isSplit() || state.activeChatId)) {
      const pane = openPane(null);
      pane.root.classList.add("t-enter");
      focusPane(pane);
      notePaneCount();
    }
  }
  await openChat(chatId);
  const pane = paneForChat(chatId);
  if (!pane || !isSplit() || loaded.chatById.has(chatId)) return;
  closePane(pane);
  flashNote(UNREADABLE, "error");
}

export function storePanes(): void {
  if (!split.isRestored) return;
  const chatIds = paneSlots.panes.flatMap(({ chatId }) => chatId ?? []);
  const text = chatIds.length > 1 ? JSON.stringify({ chatIds, focused: state.activeChatId }) : null;
  if (text !== readStored(PANES_KEY)) writeStored(PANES_KEY, text);
}

/** Runs once the chats are listed. A chat that is gone or closed gets no pane, and neither does one that can't be read. */
export async function restorePanes(): Promise<void> {
  const stored = fieldsOf(readStoredJson(PANES_KEY));
  const wanted = [...new Set(texts(stored.chatIds))]
    .filter((chatId) => findChat(chatId) && !tabMemory.closedChatIds.has(chatId))
    .slice(0, SPLIT_MAX);
  await Promise.all(wanted.map((chatId) => loaded.chatById.has(chatId) || loadChat(chatId)));
  const [first, ...others] = wanted.filter((chatId) => loaded.chatById.has(chatId));
  if (others.length + 1 < wanted.length) flashNote(UNREADABLE, "error");
  split.isRestored = true;
  if (!first || others.length === 0 || isSplit()) return;

  setActiveChatId(first);
  for (const chatId of others) openPane(chatId);
  await openChat(others.find((chatId) => chatId === stored.focused) ?? first);
}
