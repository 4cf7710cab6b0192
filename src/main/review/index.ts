/** A second model that judges what each turn of a chat changed. Read on the first turn of a chat that has one. */

import { setImmediate } from "node:timers/promises";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { addressOf } from "../chats/index.ts";
import { changeReader, type TurnSnapshot } from "../outputs/index.ts";
import type { SessionReviews } from "../terminals/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { ReviewNeeds } from "./chat-reviews.ts";

export interface Reviews extends Domain, SessionReviews {
  readonly participant: TurnParticipant;
  stopRunning(): Promise<void>;
}

export function createReviews(host: Host, needs: ReviewNeeds): Reviews {
  const { members } = zpAgent;
  const reviews = onFirstUse(async () => {
    const [{ createChatReviews }, reader] = await Promise.all([import("./chat-reviews.ts"), changeReader()]);
    return createChatReviews(host, needs, reader);
  });
  const stopRunning = async () => reviews.loaded?.stopEvery();

  const participant: TurnParticipant = {
    name: "review",
    begin(turn) {
      const { address, chat } = turn;
      if (!chat.reviewerChoiceId.trim()) return undefined;
      // The snapshot is taken while the message is saved and the turn prepared. Only `beforeSend` waits.
      const taken = setImmediate()
        .then(reviews.load)
        .then((loaded) => loaded.snapshot(turn))
        .catch(() => null);
      let before: TurnSnapshot | null = null;
      let judge = async () => {};
      return {
        async beforeSend() {
          before = await taken;
          return undefined;
        },
        afterClosingRow({ result }) {
          const ended = needs.chats.readChat(address);
          const { loaded } = reviews;
          if (!ended || !loaded) return;
          judge = loaded.end(turn, ended, before, { isWell: result.ok });
        },
        afterTurn: () => judge(),
      };
    },
    stop: ({ chatId }, ends) => ({ stopped: ends === "all" && (reviews.loaded?.stopAllOf(chatId) ?? false) }),
    chatCut: ({ chatId }, { dropped }) => reviews.loaded?.cut(chatId, dropped),
    chatDeleted: ({ chatId }) => reviews.loaded?.forget(chatId),
  };

  return {
    participant,
    stopRunning,
    openSession(session) {
      const isReviewed = session.reviewerChoiceId !== "" && session.worktreePath !== "";
      const review = onFirstUse(async () =>
        (await import("./session-review.ts")).createSessionReview(host, needs, session),
      );
      return { turnEnded: async () => (isReviewed ? (await review.load())() : undefined) };
    },
    operations(registry) {
      registry.handle(members.reviewStop, (_, { chatId }) => ({
        ok: reviews.loaded?.stopCurrent(chatId) ?? false,
      }));
      registry.handle(members.reviewAgain, async (_, payload) =>
        (await reviews.load()).reviewAgain(addressOf(payload)),
      );
    },
    running: () => ({ reviews: needs.turns.work.all.filter(({ kind }) => kind === "review").length }),
    quitSteps: { stopWork: { reviews: stopRunning } },
  };
}
