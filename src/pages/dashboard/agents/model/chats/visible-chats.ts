import { chatIsWatched, chatsInSight, markChatRead, shownElsewhere } from "./read-marks.ts";

/** What the user looks at counts as read, and the main process raises no notification about it. */
export function reportVisibleChats(): void {
  const chatIds = chatsInSight();
  for (const chatId of chatIds) if (chatIsWatched(chatId)) void markChatRead(chatId);
  window.zpAgent.setVisibleChat(chatIds.length > 1 ? chatIds : (chatIds[0] ?? ""));
}

/** For a screen that shows a chat of its own. An empty id says that it no longer does. */
export function showChatElsewhere(chatId: string): void {
  if (chatId === shownElsewhere.chatId) return;
  shownElsewhere.chatId = chatId;
  reportVisibleChats();
}
