import { viewIsShown } from "../frame.ts";
import { visibleChatIds } from "../panes.ts";
import { chatIsWatched, markChatRead } from "./read-marks.ts";

/** What the user looks at counts as read, and the main process raises no notification about it. */
export function reportVisibleChats(): void {
  const chatIds = viewIsShown() ? visibleChatIds() : [];
  for (const chatId of chatIds) if (chatIsWatched(chatId)) void markChatRead(chatId);
  window.zpAgent.setVisibleChat(chatIds.length > 1 ? chatIds : (chatIds[0] ?? ""));
}
