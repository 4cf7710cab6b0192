/**
 * The user's keys for the previous and the next chat. Settings writes them, and the Agents view reads them at
 * each press.
 */
import type { ChatNavigationPrefs } from "../../common/contract/records/app.ts";
import { normalizeNavigation } from "../../common/rules/chats/chat-navigation.ts";
import { readStoredJson, writeStoredJson } from "./page-store.ts";

const KEY = "tamsel_agent_chat_navigation";

export function readNavigation(): ChatNavigationPrefs {
  return normalizeNavigation(readStoredJson(KEY));
}

/** Returns whether the page store took them. */
export function writeNavigation(prefs: ChatNavigationPrefs): boolean {
  return writeStoredJson(KEY, normalizeNavigation(prefs));
}
