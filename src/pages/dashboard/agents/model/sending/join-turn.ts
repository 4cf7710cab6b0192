/** Adding a message to the turn that is running, and taking it out again. */

import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { switches } from "../../../../shared/switches.ts";
import { answerWithin } from "../late-answers.ts";
import { flashNote } from "../notes.ts";
import { state } from "../state.ts";
import { joinBegins, returnJoined, takingBack } from "../work/chat-work.ts";
import type { LiveTurn } from "../work/live-turn.ts";
import { findQueued, isAnswering, isJobWaiting, isStopping, streamingFor } from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";
import { wordsOf } from "./hand-over.ts";
import { steerTo } from "./stop-answering.ts";

/** The CLIs that take messages during a turn, and read them at their next step. */
const JOINING_CLIS = ["claude", "codex"];

const TAKE_BACK_TIMEOUT_MS = 10_000;

/** By turn, what joins the messages that were written while its agent was still starting. */
const early = new WeakMap<LiveTurn, (() => void)[]>();

export function canJoinLive(chat: { coderChoiceId: string }): boolean {
  return JOINING_CLIS.includes(cliOf(chat.coderChoiceId));
}

/** The message stays in the queue, marked as sent, until the agent reads it or the turn ends. */
export async function joinRunning(
  space: ProjectSpace,
  { id: chatId }: { id: string },
  message: ComposerMessage,
): Promise<void> {
  // Stop may have parked the message while a side run read it, or while the agent was starting.
  if (message.parked) return;
  const live = streamingFor(chatId);
  const isEarly = live && !live.hasAgent;
  joinBegins(chatId, message);
  const words = wordsOf({ repoPath: space.path, chatId }, message);
  const answer = await window.zpAgent.chatJoin(words).catch(() => undefined);
  if (answer?.ok || !findQueued(chatId, message.id)) return;

  returnJoined(chatId, message.id);
  if (message.parked) return;
  if (switches.agentSendNow && isAnswering(chatId) && state.activeChatId === chatId)
    await steerTo(chatId, message);
  else if (answer?.reason === "no-turn" && isEarly) {
    const joinNow = () => {
      const stillRuns = streamingFor(chatId) === live && !isStopping(chatId) && !isJobWaiting(chatId);
      if (stillRuns && findQueued(chatId, message.id)) void joinRunning(space, { id: chatId }, message);
    };
    if (live.hasAgent) joinNow();
    else early.set(live, [...(early.get(live) ?? []), joinNow]);
  }
}

/**
 * Called when the turn's agent gives its first sign of life. Joins the messages that were written before, so
 * that they can still change its course.
 */
export function joinEarlyMessages(live: LiveTurn): void {
  if (live.hasAgent) return;
  live.hasAgent = true;
  for (const joinNow of early.get(live) ?? []) joinNow();
}

/** Acts on a queued message once the agent no longer has it. */
export async function takeBackThen(chatId: string, message: ComposerMessage, act: () => void): Promise<void> {
  if (message.takingBack) return;
  if (message.joining) {
    takingBack(message, true);
    const asked = window.zpAgent.chatJoinCancel({ chatId, id: message.id });
    const answer = await answerWithin(TAKE_BACK_TIMEOUT_MS, asked);
    takingBack(message, false);
    if (answer?.ok) returnJoined(chatId, message.id);
  }
  if (message.joining) flashNote("The agent has already read this message.");
  else act();
}
