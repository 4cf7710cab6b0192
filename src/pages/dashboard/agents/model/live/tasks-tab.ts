/** What the other rooms need to know of Tasks, the list of all that runs beside the chats. */

import { ownState } from "../own-state.ts";
import { runningHelpers } from "./running-helpers.ts";

export const tasksTab = ownState(() => ({
  isOnScreen: (): boolean => false,
  /** How many helpers it lists as running, by chat. */
  helpersByChat: new Map<string, number>(),
}));

/**
 * How many helpers run for a chat. A new one is first seen in the chat's messages, and one of a turn that
 * isn't loaded only in Tasks.
 */
export function helpersOut(chatId: string): number {
  return Math.max(runningHelpers(chatId).length, tasksTab.helpersByChat.get(chatId) ?? 0);
}
