/** What a chat is doing now. */
import {
  type ChatDotState,
  chatDotState,
  type LiveFacts,
} from "../../../../../common/rules/chats/agent-chat-status.ts";
import { shownSpaces } from "../projects/shown-projects.ts";
import { type ChatRow, state } from "../state.ts";
import { workOf } from "../work/chat-work.ts";
import { isAnswering, isParked, queueFor } from "../work/send-state.ts";

export function dotFacts(chat: ChatRow): Required<LiveFacts> {
  const { asksUser, jobRunning, background } = workOf(chat.id);
  return {
    answering: isAnswering(chat.id),
    asksUser,
    // A shell in the background doesn't count: it may be a server that runs for days.
    jobRunning: jobRunning || background.some(({ shell }) => !shell),
    holdsMessage: queueFor(chat.id).some(isParked),
  };
}

export function agentIsBusy(chat: ChatRow): boolean {
  const { answering, jobRunning } = dotFacts(chat);
  return answering || jobRunning;
}

export function chatStatus(chat: ChatRow): ChatDotState {
  return chatDotState(chat, dotFacts(chat));
}

/**
 * The chats of the workspace on screen. A chat whose project is gone belongs to every workspace, so that it
 * never disappears unnoticed.
 */
export function shownChats(): ChatRow[] {
  const elsewhere = new Set(state.spaces.map((space) => space.id));
  for (const space of shownSpaces()) elsewhere.delete(space.id);
  return state.chats.filter((chat) => !elsewhere.has(chat.spaceId));
}

export function workingAgentsShown(): ChatRow[] {
  return shownChats().filter(agentIsBusy);
}
