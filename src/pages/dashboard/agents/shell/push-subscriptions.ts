/** How the main process and the page's other screens reach the view. */

import type { DashboardView } from "../../../../common/contract/records/app.ts";
import { samePath } from "../../../../common/rules/projects/folder-path.ts";
import { nextDraw } from "../conversation/scrolling/draw-scrolling.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { flashNote } from "../model/notes.ts";
import { state } from "../model/state.ts";

/**
 * Both functions hang on the window because their callers run outside this page's modules.
 * bindPushes sets them, so they can be called only after it has run.
 */
declare global {
  interface Window {
    /** Brings a chat on screen, from any screen of the dashboard. */
    tamselOpenAgentChat(chatId: string): Promise<void>;
    /** Leaves the view for another screen. */
    tamselShowScreen(screen: DashboardView): void;
  }
}

export function bindPushes(showView: (screen?: DashboardView) => void): void {
  async function bringOnScreen(chatId: string, whenGone: string): Promise<void> {
    if (!chatId) return;
    // The view comes up before the lookup, so it is on screen even when the chat turns out to be
    // gone.
    showView();
    // The list is read again only on a miss, which covers a chat that was made after the last
    // reading. A second miss ends in the note.
    if (!findChat(chatId)) await refreshChats();
    const chat = findChat(chatId);
    if (!chat) return flashNote(whenGone, "error");
    state.agentListView = "current";
    // Set before openChat, so that a draw during the opening already finds it.
    nextDraw.forceScroll = chatId;
    await openChat(chat.id);
  }

  window.tamselShowScreen = showView;
  window.tamselOpenAgentChat = (chatId) => bringOnScreen(chatId, "That chat is no longer available.");
  window.zpAgent.onFocusChat(
    ({ chatId }) => void bringOnScreen(chatId, "That agent is no longer available."),
  );

  window.zpAgent.onChatListRebuilt(({ repoPath }) => {
    // Without a listed project at that path, the note names the path itself.
    const project = state.spaces.find(({ path }) => samePath(path, repoPath))?.name ?? repoPath;
    flashNote(`The list of chats in ${project} was damaged. Tamsel made it again from the chats.`, "error");
  });
}
