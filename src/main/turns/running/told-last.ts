/** Whom a chat's last message went to. Somebody new hears of the chat only with a message of the user's. */
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import type { TurnServices } from "../turn-services.ts";
import { type AgentLogin, makerOf } from "./own-runs.ts";

/**
 * Whom the chat's last message went to. After a restart the last closing row tells. A chat without one has
 * told nobody anything.
 */
export function toldLast(services: TurnServices, chat: ChatRecord): AgentLogin {
  const told = services.runtimes.toldLast.get(chat.id);
  if (told) return told;
  const row = chat.messages.findLast(({ kind }) => kind === "meta");
  const { model, login } = row?.kind === "meta" ? row : {};
  if (!model || !login) return chosenNext(services, chat);
  return { choiceId: model.choiceId, loginId: login.id, account: login.account };
}

/** Whom the chat's next message goes to. If its login is gone, that is the active one. */
export function chosenNext({ chats, profiles }: TurnServices, chat: ChatRecord): AgentLogin {
  const choiceId = chat.coderChoiceId;
  return { choiceId, loginId: profiles.get(cliOf(choiceId), chats.threadLoginOf(chat))?.id ?? "" };
}

/** Whether a turn on this chat would tell it to a maker or a login that it was never sent to. */
export function wouldTellAnother(services: TurnServices, before: ChatRecord, chat: ChatRecord): boolean {
  const [told, next] = [toldLast(services, before), chosenNext(services, chat)];
  return makerOf(told.choiceId) !== makerOf(next.choiceId) || told.loginId !== next.loginId;
}
