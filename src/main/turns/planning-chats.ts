import { isReadOnly } from "../clis/modes/index.ts";
import type { Turn } from "./turn.ts";

/** The chats whose running turn only reads and plans, for commands with which an agent could do more. */
export function createPlanningChats() {
  const chats = new Set<string>();
  return {
    has: (chatId: string) => chats.has(chatId),
    /** For a participant's `beforeSend`, which knows the turn's settled mode. */
    note({ address: { chatId }, settings, onDispose }: Turn): void {
      if (!isReadOnly(settings.mode)) return;
      chats.add(chatId);
      onDispose(() => chats.delete(chatId));
    },
  };
}
