/** The agents that can carry on a chat whose own is out of usage. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { LimitFacts } from "../../../../../common/contract/records/chat-message.ts";
import type { AgentCli } from "../../../../../common/rules/clis/agent-clis.ts";
import {
  type Alternative,
  cardText,
  pickAlternatives,
} from "../../../../../common/rules/clis/agent-limit-nudge.ts";
import { objectionToAgent } from "./approval-level.ts";
import { loginsOf, mayNeedSignIn } from "./logins.ts";
import { listedChoices } from "./model-choices.ts";
import { readRecentModels } from "./model-memory.ts";

/**
 * Each agent goes on with the model that the user has chosen for it: the reviewer's, or the one picked last. The first
 * in its list may be the dearest, and would stay the choice for new chats.
 */
export function alternativesFor(limit: LimitFacts, chat: OpenedChat): Alternative[] {
  return pickAlternatives(limit, {
    canServe: (cli) => !objectionToAgent(chat, cli),
    choices: listedChoices(),
    loginsOf,
    preferred: [chat.reviewerChoiceId, ...readRecentModels()],
  });
}

export function limitWords(limit: LimitFacts, chat: OpenedChat) {
  const helps = (cli: AgentCli) => mayNeedSignIn(cli) && !objectionToAgent(chat, cli);
  return cardText(limit, alternativesFor(limit, chat), helps);
}
