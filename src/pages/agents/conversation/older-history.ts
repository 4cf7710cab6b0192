import { h } from "../../../design/elements.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { PAGE_EXCHANGES } from "../model/chats/chat-loading.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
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

/** Reads the exchanges before those held. The draw that follows keeps the reader's line where it is. */
export async function loadOlderMessages(pane: Pane): Promise<void> {
  const address = addressOf(pane.shownChatId ?? "");
  const body = address && loaded.chatById.get(address.chatId);
  if (!address || !body?.historyBefore || olderHistory.loading.has(body.id)) return;

  setLoading(pane, body.id, true);
  const answer = await window.zpAgent
    .chatOpen({ ...address, exchangeLimit: PAGE_EXCHANGES, beforeMessageId: body.historyBefore })
    .catch(() => null);
  setLoading(pane, body.id, false);

  // The chat was read again or rewound meanwhile, and what that removed must not come back.
  if (loaded.chatById.get(body.id) !== body) return;
  if (!answer?.ok) {
    if (pane.shownChatId === body.id) flashNote(answer?.error || "Could not load earlier messages.", "error");
    return;
  }
  const held = new Set(body.messages.map(({ id }) => id));
  body.messages = [...answer.chat.messages.filter(({ id }) => !held.has(id)), ...body.messages];
  body.historyBefore = answer.chat.historyBefore;
  redraw.chatLive(body.id);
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
