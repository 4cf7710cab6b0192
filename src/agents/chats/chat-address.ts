/*
 * Holds the refusal for a missing chat, and reads a chat's address from a payload that may be
 * absent or incomplete.
 */
import type { Refusal } from "../../contract/answers.ts";
import type { ChatAddress } from "../../contract/records/chat.ts";
import { textOf } from "../../rules/loose-json.ts";

export const CHAT_GONE: Refusal = { ok: false, error: "That chat is gone." };

/** The chat that a page's request names. */
export function addressOf(payload: Partial<ChatAddress> | undefined): ChatAddress {
  return { repoPath: textOf(payload?.repoPath), chatId: textOf(payload?.chatId) };
}
