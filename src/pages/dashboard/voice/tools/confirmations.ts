/**
 * Checks whether the user has said yes. The model may claim it, and even make the call that asks and the
 * confirmed call in a single answer. So a yes only counts if the app heard it as the answer to what Wren said
 * after the first call. It counts once.
 */
import { findChat, type Named } from "../../../../common/rules/voice/find-named.ts";
import { saysYes } from "../../../../common/rules/voice/short-answers.ts";
import type { TalkContext } from "../talk-tools.ts";

const ASK_MS = 60_000;
const DELETES = /\bdelet\w*/gi;

export type Confirmations = ReturnType<typeof createConfirmations>;

export function createConfirmations(now = Date.now) {
  /** What was asked about last, for each action. */
  const asked = new Map<string, { key: string; at: number }>();
  /** When the last yes was used. Anything said before that no longer counts. */
  let usedAt = 0;

  function heardYes(talk: TalkContext, since: number): boolean {
    const exchange = talk.lastExchange();
    return (
      exchange !== null &&
      exchange.askedAt > since &&
      talk.heardSince(Math.max(since, usedAt)) &&
      saysYes(exchange.answer, exchange.name, exchange.asked)
    );
  }

  function takeYes(talk: TalkContext, since: number): boolean {
    const isHeard = heardYes(talk, since);
    if (isHeard) usedAt = now();
    return isHeard;
  }

  return {
    /** Whether the user has said yes to a question that was asked after `since`. That yes is then used up. */
    takeYes,

    /**
     * Whether this very step may go ahead. If not, the caller has the model ask the user, and the same call
     * may succeed after that.
     */
    allows(action: string, key: string, claimed: boolean, talk: TalkContext): boolean {
      const ask = asked.get(action);
      const isAsked = ask?.key === key && now() - ask.at < ASK_MS;
      const isAllowed = claimed && isAsked && takeYes(talk, ask.at);
      if (isAllowed) asked.delete(action);
      else asked.set(action, { key, at: now() });
      return isAllowed;
    },

    /**
     * Whether the user has said yes to Wren's spoken question about deleting this chat. Wren may ask that
     * before it has made any call.
     */
    heardDelete(
      chatId: string,
      chats: readonly (Named & { id: string })[],
      isNamed: boolean,
      talk: TalkContext,
    ) {
      if (!heardYes(talk, 0)) return false;
      const { asked: question, request, screenChatId } = talk.lastExchange()!;
      const spoken = [question, request].filter((line) => line.search(DELETES) >= 0);
      for (const line of spoken) {
        const found = findChat(chats, line.replace(DELETES, " "));
        if (found.ok || found.error.startsWith("More")) return forget(found.ok && found.chat.id === chatId);
      }
      // No chat was named, so the question was about the one on screen at that time. The user may have gone
      // to another since.
      return forget(spoken.length > 0 && !isNamed && screenChatId === chatId);
    },
  };

  function forget(isHeard: boolean): boolean {
    if (!isHeard) return false;
    asked.delete("delete");
    usedAt = now();
    return true;
  }
}

/** The answer to a call that the user has to agree to first. */
export function needsYes(error: string, more: object) {
  return { ok: false, needsConfirm: true, ...more, error } as const;
}
