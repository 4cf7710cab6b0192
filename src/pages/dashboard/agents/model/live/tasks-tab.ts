/** What the other rooms need to know of Tasks, the list of all that runs beside the chats. */

import { ownState } from "../own-state.ts";
import { runningHelpers } from "./running-helpers.ts";

export const tasksTab = ownState(() => ({
  isOnScreen: (): boolean => false,
  /** How many helpers it lists as running, by chat. */
  helpersByChat: new Map<string, number>(),
}));

/** A new helper is first known from its row in the chat, and one of a turn that isn't loaded only from Tasks. */
export function helpersOut(chatId: string): number {
  return Math.max(runningHelpers(chatId).length, tasksTab.helpersByChat.get(chatId) ?? 0);
}
