/**
 * When a chat's agent may reach accounts: while a turn of its own runs, and only those that the turn was given. A chat's
 * key stays the same between turns, since a new one would cost the chat its kept process.
 */
import { randomBytes } from "node:crypto";
import type { ChatAddress } from "../../common/contract/records/chat.ts";

interface RunningTurn {
  ownerId: string;
  /** Whether the turn only reads and plans. */
  readOnly: boolean;
  /** The accounts that came with the message. Null when it named none at all, as one from the phone. */
  named: ReadonlySet<unknown> | null;
  /** The cloud's apps among them that the chat may use. */
  granted: ReadonlySet<string>;
}

export type ChatAccess = ReturnType<typeof createChatAccess>;

export function createChatAccess() {
  const keys = new Map<string, string>();
  const chats = new Map<string, ChatAddress>();
  const running = new Map<string, RunningTurn>();

  return {
    /** The chat's key, or empty when it has none. */
    heldKey: (chat: ChatAddress) => keys.get(nameOf(chat)) ?? "",

    keyOf(chat: ChatAddress): string {
      const key = keys.get(nameOf(chat)) ?? randomBytes(32).toString("hex");
      keys.set(nameOf(chat), key);
      chats.set(key, chat);
      return key;
    },

    chatOf: (key: unknown) => (typeof key === "string" ? chats.get(key) : undefined),

    /** Returns the function that ends the turn's access. */
    begin(
      chat: ChatAddress,
      { named, ...facts }: Pick<RunningTurn, "ownerId" | "readOnly"> & { named: readonly unknown[] | null },
    ): () => void {
      const turn = { ...facts, named: named && new Set(named), granted: new Set<string>() };
      running.set(nameOf(chat), turn);
      return () => {
        if (running.get(nameOf(chat)) === turn) running.delete(nameOf(chat));
      };
    },

    /** Returns the function that takes the grant back. */
    grant(chat: ChatAddress, connectionIds: readonly string[]): () => void {
      const turn = running.get(nameOf(chat));
      if (turn) turn.granted = new Set(connectionIds);
      return () => {
        if (turn) turn.granted = new Set();
      };
    },

    turnOf: (chat: ChatAddress) => running.get(nameOf(chat)),

    /** Every key stops working, also in the turns that run. */
    endAll(): void {
      keys.clear();
      chats.clear();
      running.clear();
    },
  };
}

/** Names the project too, because a copy of a project has chats with the same ids. */
function nameOf({ repoPath, chatId }: ChatAddress): string {
  return JSON.stringify([repoPath, chatId]);
}
