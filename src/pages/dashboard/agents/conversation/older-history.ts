import { h } from "../../../design/elements.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { readOlderPage } from "../model/chats/chat-loading.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { viewOf } from "./pane-view.ts";

/** How near the top the view has to come for the earlier page to be read. */
const OLDER_HISTORY_EDGE = 80;

export const olderHistory = ownState(() => ({
  /** The chats of which an earlier page is being read. */
  loading: new Set<string>(),
}));

/** The strip above the oldest exchange held. It is as tall at rest as with its spinner, so nothing under it shifts. */
export function olderHistorySlot(chatId: string): HTMLElement {
  const slot = h("div", { class: "agent-older-history", role: "status", "data-older-history": chatId });
  showOlderLoading(slot, olderHistory.loading.has(chatId));
  return slot;
}

/** A conversation that is too short to scroll counts as at its top. A hidden one does not. */
export function loadOlderAtTop(pane: Pane): void {
  const { clientHeight, scrollTop } = viewOf(pane).scroller;
  if (clientHeight && scrollTop < OLDER_HISTORY_EDGE) void loadOlderMessages(pane);
}

async function loadOlderMessages(pane: Pane): Promise<void> {
  const chatId = pane.shownChatId ?? "";
  if (!loaded.chatById.get(chatId)?.historyBefore || olderHistory.loading.has(chatId)) return;
  setLoading(pane, chatId, true);
  const failure = await readOlderPage(chatId);
  setLoading(pane, chatId, false);
  if (failure && pane.shownChatId === chatId) flashNote(failure, "error");
}

function setLoading(pane: Pane, chatId: string, loading: boolean): void {
  olderHistory.loading[loading ? "add" : "delete"](chatId);
  const slot = viewOf(pane).column.firstElementChild;
  if (slot instanceof HTMLElement && slot.dataset.olderHistory === chatId) showOlderLoading(slot, loading);
}

function showOlderLoading(slot: HTMLElement, loading: boolean): void {
  slot.classList.toggle("is-loading", loading);
  slot.ariaBusy = loading ? "true" : null;
  slot.ariaLabel = loading ? "Loading earlier messages" : null;
  slot.replaceChildren(...(loading ? [spinnerElement("sm")] : []));
}
