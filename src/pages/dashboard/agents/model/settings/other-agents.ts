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

/** For the reviewer's agent, the reviewer's model is offered, since the user has chosen that one already. */
export function alternativesFor(limit: LimitFacts, chat: OpenedChat): Alternative[] {
  return pickAlternatives(limit, {
    canServe: (cli) => !objectionToAgent(chat, cli),
    choices: listedChoices(),
    loginsOf,
    preferred: chat.reviewerChoiceId,
  });
}

export function limitWords(limit: LimitFacts, chat: OpenedChat) {
  const helps = (cli: AgentCli) => mayNeedSignIn(cli) && !objectionToAgent(chat, cli);
  return cardText(limit, alternativesFor(limit, chat), helps);
}
