/** Drawing code is written as if there were one chat on screen. This is what lets it serve every pane. */

import { createPaneView } from "../conversation/pane-view.ts";
import { chatWorktreeId, findChat } from "./chats/listed-chats.ts";
import { drafts } from "./chats/message-box.ts";
import { setActiveChatId } from "./chats/selection.ts";
import { element } from "./frame.ts";
import { demoteIds, promoteIds } from "./pane-ids.ts";
import { type Pane, pane, paneSlots } from "./panes.ts";
import { redraw } from "./redraw.ts";
import { state } from "./state.ts";

/** Makes the pane that the view was built with the focused one. */
export function initSplit(): void {
  const root = element("agentSplit")?.querySelector<HTMLElement>(":scope > .agent-pane");
  if (root && !paneSlots.focusedPane) paneSlots.focusedPane = addPane(root, null);
}

/** `root` comes from `buildChatPane`. */
export function addPane(root: HTMLElement, chatId: string | null): Pane {
  const added = { root, chatId, shownChatId: null, view: createPaneView(root) };
  if (paneSlots.focusedPane) demoteIds(root);
  paneSlots.panes.push(added);
  return added;
}

export function splitActive(): boolean {
  return paneSlots.panes.length > 1;
}

export function paneChatId(owner: Pane): string | null {
  return owner === pane() ? state.activeChatId : owner.chatId;
}

export function paneForChat(chatId: string | null): Pane | undefined {
  return chatId ? paneSlots.panes.find((owner) => paneChatId(owner) === chatId) : undefined;
}

/** The chat in hand first, then those of the other panes. */
export function visibleChatIds(): string[] {
  const others = paneSlots.panes.filter((owner) => owner !== pane()).map(paneChatId);
  return [state.activeChatId, ...others].filter((chatId): chatId is string => Boolean(chatId));
}

/** Does nothing for a chat that nobody sees. */
export function drawInChatPane(chatId: string, draw: () => void): void {
  const owner = paneForChat(chatId);
  if (owner) inPane(owner, draw);
}

/** While `draw` runs, `pane()`, `element()` and the state's fields of what is on screen are those of `owner`. */
export function inPane(owner: Pane, draw: () => void): void {
  const outer = pane();
  const { paneCtx, focusedPane } = paneSlots;
  const { activeChatId, draftChatId, attachments, pastes, activeSpaceId, activeWorktreeId } = state;
  if (owner === outer) {
    draw();
    return;
  }
  outer.chatId = activeChatId;
  paneSlots.paneCtx = owner;
  Object.assign(state, screenOf(owner.chatId));
  try {
    draw();
  } finally {
    if (owner !== focusedPane) demoteIds(owner.root);
    paneSlots.paneCtx = paneCtx;
    if (outer === focusedPane) outer.chatId = null;
    Object.assign(state, { activeChatId, draftChatId, attachments, pastes, activeSpaceId, activeWorktreeId });
  }
}

/** Closes the panes whose chat is no longer listed. One pane always stays. */
export function pruneSplitPanes(): void {
  for (const owner of [...paneSlots.panes]) {
    const chatId = paneChatId(owner);
    if (splitActive() && chatId && !findChat(chatId)) closePane(owner);
  }
}

function closePane(owner: Pane): void {
  paneSlots.panes.splice(paneSlots.panes.indexOf(owner), 1);
  owner.view.followObserver?.disconnect();
  owner.root.remove();
  if (owner !== paneSlots.focusedPane) return;

  const heir = paneSlots.panes[0]!;
  paneSlots.focusedPane = heir;
  promoteIds(heir.root);
  Object.assign(state, placeOf(heir.chatId));
  setActiveChatId(heir.chatId);
  heir.chatId = null;
  redraw.all();
}

function screenOf(chatId: string | null) {
  const { attachments = [], pastes = [] } = drafts.byChat.get(chatId ?? "") ?? {};
  return { activeChatId: chatId, draftChatId: chatId ?? "", attachments, pastes, ...placeOf(chatId) };
}

function placeOf(chatId: string | null) {
  const row = findChat(chatId);
  return row && { activeSpaceId: row.spaceId, activeWorktreeId: chatWorktreeId(row) || null };
}
