/** Stopping a chat and closing its tab. Closing is not stopping: a chat that works is let go when its work is done. */
import type { Done } from "../../../contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../../contract/records/chat.ts";
import type { ApprovalAnswer, Stopped } from "../../../contract/zp-agent-chats.ts";
import { textOf } from "../../../rules/loose-json.ts";
import type { TurnServices } from "../turn-services.ts";

const DECISIONS: readonly ApprovalAnswer["decision"][] = ["allow", "session", "deny"];
const MAX_REASON_CHARS = 16_000;

/** Needs nothing from the disk, so it works when the project's folder is gone too. */
export function stopChat(services: TurnServices, address: ChatAddress): Stopped {
  if (services.runtimes.closing.has(address.chatId)) return letGo(services, address);
  const released = releaseProcesses(services, address);
  return { stopped: services.runtimes.stop(address.chatId) !== null || released > 0, cancelling: 0 };
}

export function closeChat(services: TurnServices, address: ChatAddress): Stopped {
  const { runtimes, passes, log } = services;
  const { chatId } = address;
  if (!runtimes.isWorking(chatId)) {
    log(`[agent-close] chat=${chatId} released now`);
    return letGo(services, address);
  }
  runtimes.closing.set(chatId, address);
  passes.stop(chatId, "title");
  log(`[agent-close] chat=${chatId} waits for its work`);
  return { stopped: false, deferred: true };
}

/** To be called whenever some work of a chat has ended. */
export function settleClose(services: TurnServices, chatId: string): void {
  const address = services.runtimes.closing.get(chatId);
  if (!address || services.runtimes.isWorking(chatId)) return;
  letGo(services, address);
  services.log(`[agent-close] chat=${chatId} released after its work`);
}

/** Answers whether its tab was still waiting to close. */
export function reopenChat({ runtimes }: TurnServices, chatId: string): boolean {
  runtimes.closed.delete(chatId);
  return runtimes.closing.delete(chatId);
}

/** Ends all that runs for a chat which is about to be deleted. */
export function forgetDeletedChat(services: TurnServices, address: ChatAddress): void {
  const sessions = sessionsOf(address.chatId, services.chats.readChat(address));
  const release = () => void services.engine.stopSessions(sessions);
  reopenChat(services, address.chatId);
  services.runtimes.startedAhead.delete(address.chatId);
  services.passes.stop(address.chatId);
  services.aids.conversationCut(address);
  release();
  void services.runtimes.stop(address.chatId)?.then(release);
}

export function answerApproval({ runtimes }: TurnServices, answer: ApprovalAnswer): Done {
  const { chatId, requestId, decision } = answer;
  if (!requestId || !DECISIONS.includes(decision))
    return { ok: false, error: "Tamsel did not understand that answer." };
  const agent = runtimes.runtimeOf(chatId)?.agent;
  if (!agent) return { ok: false, error: "The agent stopped before this was answered." };
  return agent.answerApproval(requestId, decision, textOf(answer.message).slice(0, MAX_REASON_CHARS))
    ? { ok: true }
    : { ok: false, error: "This request was already answered or has closed." };
}

/** Ends the processes that wait for the chat's next message, but none in which background agents still run. */
export function releaseProcesses({ chats, engine }: TurnServices, address: ChatAddress): number {
  return engine.stopSessions(sessionsOf(address.chatId, chats.readChat(address)), { keepHeld: true });
}

function letGo(services: TurnServices, address: ChatAddress): Stopped {
  const { runtimes, passes } = services;
  runtimes.closing.delete(address.chatId);
  runtimes.closed.add(address.chatId);
  passes.stop(address.chatId, "title");
  const released = releaseProcesses(services, address);
  const turn = runtimes.stop(address.chatId);
  // A stopped turn keeps its process for a next message, which a closed tab won't send.
  void turn?.then(() => runtimes.closed.has(address.chatId) && releaseProcesses(services, address));
  return { stopped: turn !== null || released > 0, cancelling: 0 };
}

/** A process that was started before the first answer waits under the chat's own id. */
function sessionsOf(chatId: string, chat: ChatRecord | null): string[] {
  return [...new Set([chatId, chat?.sessionId ?? "", ...Object.values(chat?.threads ?? {})])].filter(Boolean);
}
