/**
 * How a chat's last turn left its files, while a helper or a job goes on with its work. What is written from then on
 * belongs to the turn that reports on it, which its CLI may have begun long before the app hears of it.
 */
import type { Turn, Turns } from "../../turns/index.ts";
import type { TurnSnapshot } from "./collect.ts";

export function createLeftFiles({ workOf }: Pick<Turns, "workOf">) {
  const left = new Map<string, Promise<TurnSnapshot | null>>();

  return {
    /** Keeps what a turn left behind, however it ended. Resolves when all files were read. */
    async leave(chatId: string, snapshot: () => Promise<TurnSnapshot | null>): Promise<void> {
      if (!workOf(chatId).some((work) => work !== "review")) return;
      const taken = snapshot().catch(() => null);
      left.set(chatId, taken);
      await taken;
    },

    /** Null for a turn of the user's, which answers for nothing that was written before it. */
    async foundBy({ address: { chatId }, trigger }: Turn): Promise<TurnSnapshot | null> {
      const held = left.get(chatId);
      left.delete(chatId);
      return trigger === "background_continuation" && held ? held : null;
    },

    forget: (chatId: string) => void left.delete(chatId),
  };
}
