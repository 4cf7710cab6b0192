import type { Refusal } from "../../common/contract/answers.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { textOf } from "../../common/rules/loose-json.ts";

export const CHAT_GONE: Refusal = { ok: false, error: "That chat is gone." };
export const CHAT_LOCKED: Refusal = {
  ok: false,
  error: "Another copy of Tamsel is answering in this chat. Try again when it has finished.",
};

/** The chat that a page's request names. */
export function addressOf(payload: Partial<ChatAddress> | undefined): ChatAddress {
  return { repoPath: textOf(payload?.repoPath), chatId: textOf(payload?.chatId) };
}
