/**
 * A chat's id is no secret, so a command proves whose it is with a key. The key lasts as long as the app runs: a new
 * one would cost the chat its kept process.
 */
import { randomBytes } from "node:crypto";
import type { ChatAddress } from "../../common/contract/records/chat.ts";

export type ChatKeys = ReturnType<typeof createChatKeys>;

export function createChatKeys() {
  const keys = new Map<string, string>();
  const chats = new Map<unknown, ChatAddress>();

  function keyOf({ repoPath, chatId }: ChatAddress): string {
    const key = keys.get(chatId) ?? randomBytes(24).toString("hex");
    keys.set(chatId, key);
    // The project may have moved since the last turn.
    chats.set(key, { repoPath, chatId });
    return key;
  }

  /** The address is the one that the key was made for, so no text of a request ever becomes a path. */
  function chatOf(chatId: unknown, key: unknown): ChatAddress | undefined {
    const address = chats.get(key);
    return address?.chatId === chatId ? address : undefined;
  }

  function forget(chatId: string): void {
    chats.delete(keys.get(chatId));
    keys.delete(chatId);
  }

  return { keyOf, chatOf, forget };
}
