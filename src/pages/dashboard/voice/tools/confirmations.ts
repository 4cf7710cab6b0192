/**
 * Whether the user has said yes. The model only claims it, and may write the question's call and the confirmed one in a
 * single answer. So a yes counts when the app heard it as the answer to what Wren said after that call, and only once.
 */
import { findChat, type Named } from "../../../../common/rules/voice/find-named.ts";
import { saysYes } from "../../../../common/rules/voice/short-answers.ts";
import type { TalkContext } from "../talk-tools.ts";

const ASK_MS = 60_000;
const DELETES = /\bdelet\w*/gi;

export type Confirmations = ReturnType<typeof createConfirmations>;

export function createConfirmations(now = Date.now) {
  /** The thing asked about last, by action. */
  const asked = new Map<string, { key: string; at: number }>();
  /** No yes from before that counts any more. */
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
    /** Whether the user has said yes to a question asked after that time. It is then used up. */
    takeYes,

    /** Whether that very step may go ahead. Otherwise the caller has the model ask, and the next call counts. */
    allows(action: string, key: string, claimed: boolean, talk: TalkContext): boolean {
      const ask = asked.get(action);
      const isAsked = ask?.key === key && now() - ask.at < ASK_MS;
      const isAllowed = claimed && isAsked && takeYes(talk, ask.at);
      if (isAllowed) asked.delete(action);
      else asked.set(action, { key, at: now() });
      return isAllowed;
    },

    /** A yes to the spoken question whether to delete this chat, before the model has asked through a call. */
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
      // Nobody named a chat, so the one that was on screen is meant. The user may have gone to another since.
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

/** What a call answers that has to be agreed first. */
export function needsYes(error: string, more: object) {
  return { ok: false, needsConfirm: true, ...more, error } as const;
}
