import { codexSessionsDir } from "../../base/cli-logs/session-logs.ts";
import { readCodexContext } from "../../engine/index.ts";
import type { TurnParticipant } from "../participant.ts";
import type { TurnServices } from "../turn-services.ts";

/** Codex says how full a thread's window is only in its log, which is read after every turn. */
export function codexContext({ chats, profiles, shell }: TurnServices): TurnParticipant {
  return {
    name: "codex-context",
    begin({ cli, address, threadKey, settings, rows }) {
      if (cli !== "codex") return undefined;
      function threadId(): string {
        const chat = chats.readChat(address);
        return chat && chats.currentKey(chat) === threadKey ? chat.sessionId : "";
      }
      return {
        // Part of the ordered work after a turn, so that participants later in the list find the size.
        async afterTurn({ closingRow }) {
          const thread = threadId();
          const env = shell.runEnv(profiles.envFor(cli, settings.loginId));
          const sessionsRoot = codexSessionsDir(env, shell.home);
          const read = await readCodexContext(thread, { sessionsRoot });
          const figures =
            read && threadId() === thread && chats.setContext(address, { ...read, measured: true });
          if (!figures) return;
          rows.tell({ kind: "context", ...figures });
          // The closing row was written before the size was known, and holds the one from before the turn.
          if (closingRow) rows.patch(closingRow.id, { contextTokens: figures.tokens });
          // The chat's row in the list has the old size too. In a schedule's chat, perhaps nothing else
          // updates it until the next run.
          chats.updateChat(address, {}, { quiet: true });
        },
      };
    },
  };
}
