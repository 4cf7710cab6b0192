/** The agents that can carry on a chat whose own is out of usage. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { LimitFacts } from "../../../../../common/contract/records/chat-message.ts";
import { type Alternative, pickAlternatives } from "../../../../../common/rules/clis/agent-limit-nudge.ts";
import { loginsOf } from "./logins.ts";
import { listedChoices } from "./model-choices.ts";

/** The user has picked the reviewer's model for that agent already, so it is preferred. */
export function alternativesFor(limit: LimitFacts, { reviewerChoiceId }: OpenedChat): Alternative[] {
  return pickAlternatives(limit, { choices: listedChoices(), loginsOf, preferred: reviewerChoiceId });
}
