import type { TurnParticipant } from "../participant.ts";
import { sideAnswers } from "../running/side-answers.ts";
import type { TurnServices } from "../turn-services.ts";
import type { LiveJoins } from "./agent-live-join.ts";
import { naming } from "./agent-naming.ts";
import { approvalRows } from "./approval-rows.ts";
import { autoChoice } from "./auto-choice.ts";
import { briefing, chatNotes } from "./briefing.ts";
import { codexContext } from "./codex-context.ts";
import type { KeptWords } from "./kept-words.ts";
import { nextLogin } from "./next-login.ts";
import { threadRecord } from "./thread-record.ts";

/** What this domain offers. Their order, among those of other domains, is settled where the app is put together. */
export function ownParticipants(services: TurnServices, liveJoin: LiveJoins, keptWords: KeptWords) {
  return {
    autoChoice: autoChoice(services),
    briefing: briefing(services),
    chatNotes: chatNotes(),
    streamedWords: keptWords.participant,
    liveJoin: liveJoin.participant,
    approvalRows: approvalRows(services),
    codexContext: codexContext(services),
    threadRecord: threadRecord(services),
    nextLogin: nextLogin(services),
    naming: naming(services),
    sideAnswers: sideAnswers(services),
  } satisfies Record<string, TurnParticipant>;
}
