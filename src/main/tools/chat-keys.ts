/**
 * A chat's id is no secret, so a command proves whose it is with a key. The key lasts as long as the app runs: a new
 * one would cost the chat its kept process. An agent that only reads has a key of its own, so that what it leaves
 * running is known for that while the chat's next turn may do more.
 */
import { randomBytes } from "node:crypto";
import type { ChatAddress } from "../../common/contract/records/chat.ts";

export interface Caller extends ChatAddress {
  onlyReads: boolean;
}

export type ChatKeys = ReturnType<typeof createChatKeys>;

export function createChatKeys() {
  const keys = new Map<string, string>();
  const chats = new Map<unknown, Caller>();
  const nameOf = (chatId: string, onlyReads: boolean) => `${chatId}${onlyReads ? " reads" : ""}`;

  function keyOf({ repoPath, chatId, onlyReads }: Caller): string {
    const name = nameOf(chatId, onlyReads);
    const key = keys.get(name) ?? randomBytes(24).toString("hex");
    keys.set(name, key);
    // The project may have moved since the last turn.
    chats.set(key, { repoPath, chatId, onlyReads });
    return key;
  }

  /** The address is the one that the key was made for, so no text of a request ever becomes a path. */
  function chatOf(chatId: unknown, key: unknown): Caller | undefined {
    const address = chats.get(key);
    return address?.chatId === chatId ? address : undefined;
  }

  function forget(chatId: string): void {
    for (const name of [nameOf(chatId, false), nameOf(chatId, true)]) {
      chats.delete(keys.get(name));
      keys.delete(name);
    }
  }

  return { keyOf, chatOf, forget };
}
