/** Stopping a chat and closing its tab. Closing is not stopping: a chat that works is let go when its work is done. */
import type { Done } from "../../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatProcesses } from "../../../common/contract/records/chat-work.ts";
import type { ApprovalAnswer, Stopped, StopScope } from "../../../common/contract/turns.ts";
import { opensTurn } from "../../../common/rules/chats/turns.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { SaveFailure } from "../../chats/index.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

const DECISIONS: readonly ApprovalAnswer["decision"][] = ["allow", "session", "deny"];
const MAX_REASON_CHARS = 16_000;

/** Needs nothing from the disk, so it works when the project's folder is gone too. */
export function stopChat(
  services: TurnServices,
  address: ChatAddress,
  asked: StopScope = "all",
): Promise<Stopped> {
  // While an answer is being written, Stop ends only that. A job of hours may run beside it, and takes a
  // second press.
  const ends = services.runtimes.isWriting(address.chatId) ? "answer" : asked;
  if (ends === "all" && services.runtimes.closing.has(address.chatId)) return letGo(services, address);
  const released = releaseProcesses(services, address);
  const turn = services.runtimes.stop(address.chatId);
  const others = services.participants.together("stop", address, ends);
  return sumOfStops(turn !== null || released > 0, others);
}

export async function closeChat(services: TurnServices, address: ChatAddress): Promise<Stopped> {
  const { runtimes, participants, work, clock, log } = services;
  const { chatId } = address;
  participants.call("tabClosed", address);
  if (!isWorking(services, chatId)) {
    log(`[agent-close] chat=${chatId} released now`);
    return letGo(services, address);
  }
  runtimes.closing.set(chatId, address);
  const goesOn = work.of(chatId).map(({ kind, since }) => ` ${kind}=${clock.now() - since}ms`);
  log(`[agent-close] chat=${chatId} waits for its work${goesOn.join("")}`);
  return { stopped: false, deferred: true };
}

/** Lets a closed chat go once nothing of it works. It is called whenever some work of a chat has ended. */
export function closeIfIdle(services: TurnServices, chatId: string): void {
  const address = services.runtimes.closing.get(chatId);
  if (!address || isWorking(services, chatId)) return;
  void letGo(services, address);
  services.log(`[agent-close] chat=${chatId} released after its work`);
}

export async function chatProcesses(
  { runtimes, participants }: TurnServices,
  address: ChatAddress,
): Promise<ChatProcesses> {
  const jobs = await participants.together("processesOf", address);
  return { busy: runtimes.isAnswering(address.chatId), jobs: jobs.flat() };
}

/** Returns whether its tab was still waiting to close. */
export function reopenChat({ runtimes }: TurnServices, chatId: string): boolean {
  runtimes.closed.delete(chatId);
  return runtimes.closing.delete(chatId);
}

/** Returns why when the disk refuses it. The chat then stays, with its files and all that runs for it. */
export async function deleteChat(
  services: TurnServices,
  address: ChatAddress,
  how: { ifLost?: boolean } = {},
): Promise<SaveFailure | null> {
  const chat = await services.chats.loadChat(address);
  const failure = await services.chats.deleteChat(address, how);
  if (!failure) forgetDeletedChat(services, address, chat);
  return failure;
}

/** Ends all that runs for a chat which has been deleted, and lets go of its files. */
export function forgetDeletedChat(
  services: TurnServices,
  address: ChatAddress,
  chat: ChatRecord | null,
): void {
  const sessions = sessionsOf(address.chatId, chat);
  const release = () => void services.engine.stopSessions(sessions);
  reopenChat(services, address.chatId);
  services.runtimes.startedAhead.delete(address.chatId);
  services.runtimes.lastAsked.delete(address.chatId);
  services.runtimes.toldLast.delete(address.chatId);
  services.engine.forgetAllowed(address.chatId);
  services.passes.stop(address.chatId);
  services.participants.call("chatDeleted", address, chat);
  services.variables.forget(address);
  release();
  void services.runtimes.stop(address.chatId)?.then(release);
}

export function answerApproval({ runtimes }: TurnServices, answer: ApprovalAnswer): Done {
  const { chatId, requestId, decision } = answer;
  if (!requestId || !DECISIONS.includes(decision))
    return { ok: false, error: "Tamsel did not understand that answer." };
  const agent = runtimes.agentOf(chatId);
  if (!agent) return { ok: false, error: "The agent stopped before this was answered." };
  return agent.answerApproval(requestId, decision, textOf(answer.message).slice(0, MAX_REASON_CHARS))
    ? { ok: true }
    : { ok: false, error: "This request was already answered or has closed." };
}

/** Ends the processes that wait for the chat's next message, but none in which background agents still run. */
export function releaseProcesses({ chats, engine }: TurnServices, address: ChatAddress): number {
  return engine.stopSessions(sessionsOf(address.chatId, chats.readChat(address)), { keepHeld: true });
}

/**
 * Ends all of the chat's processes, those with background agents too. Their thread or their folder is no
 * longer the chat's: they could report to nobody, and the next message would join them there.
 */
export function endChatProcesses(services: TurnServices, address: ChatAddress): void {
  const { chats, engine, runtimes, participants } = services;
  runtimes.startedAhead.delete(address.chatId);
  participants.call("endProcesses", address);
  engine.stopSessions(sessionsOf(address.chatId, chats.readChat(address)));
}

/**
 * A kept process hasn't heard the turns that another copy of the app ran meanwhile. A new one reads them from the
 * thread.
 */
export function releaseOutdatedProcesses(services: TurnServices, { address, chat, userRowId }: Turn): void {
  const { lastAsked } = services.runtimes;
  const ours = chat.messages.findLastIndex(({ id }) => id === lastAsked.get(address.chatId));
  if (ours >= 0 && chat.messages.slice(ours + 1).some(opensTurn)) releaseProcesses(services, address);
  lastAsked.set(address.chatId, userRowId);
}

/** What a closed tab waits for, and so does a project that is to be moved or deleted. */
export function isWorking({ runtimes, work }: TurnServices, chatId: string): boolean {
  return runtimes.isWorking(chatId) || work.of(chatId).length > 0;
}

function letGo(services: TurnServices, address: ChatAddress): Promise<Stopped> {
  const { runtimes, participants, engine } = services;
  engine.forgetAllowed(address.chatId);
  runtimes.closing.delete(address.chatId);
  runtimes.closed.add(address.chatId);
  const released = releaseProcesses(services, address);
  const turn = runtimes.stop(address.chatId);
  // A stopped turn keeps its process for a next message, which a closed tab won't send.
  void turn?.then(() => runtimes.closed.has(address.chatId) && releaseProcesses(services, address));
  return sumOfStops(turn !== null || released > 0, participants.together("stop", address, "all"));
}

async function sumOfStops(stoppedHere: boolean, others: Promise<Stopped[]>): Promise<Stopped> {
  const stops = await others;
  return {
    stopped: stoppedHere || stops.some(({ stopped }) => stopped),
    cancelling: stops.reduce((sum, { cancelling = 0 }) => sum + cancelling, 0),
  };
}

/** A process that was started before the first answer waits under the chat's own id. */
function sessionsOf(chatId: string, chat: ChatRecord | null): string[] {
  return [...new Set([chatId, chat?.sessionId ?? "", ...Object.values(chat?.threads ?? {})])].filter(Boolean);
}
