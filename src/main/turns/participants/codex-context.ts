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
        // Whoever comes later in the list finds the size.
        async afterTurn({ closingRow }) {
          const thread = threadId();
          const env = shell.runEnv(profiles.envFor(cli, settings.loginId));
          const sessionsRoot = codexSessionsDir(env, shell.home);
          const read = await readCodexContext(thread, { sessionsRoot });
          const figures =
            read && threadId() === thread && chats.setContext(address, { ...read, measured: true });
          if (!figures) return;
          rows.tell({ kind: "context", ...figures });
          // It was written before the size was known, and holds the one from before the turn.
          if (closingRow) rows.patch(closingRow.id, { contextTokens: figures.tokens });
          // So does the chat's row in the list, and until its next run a schedule's chat may have no other change.
          chats.updateChat(address, {}, { quiet: true });
        },
      };
    },
  };
}
