/** Asks the main process what really runs, so that a missed event never leaves a chat working or a queue stuck. */
import type { ChatProcesses } from "../../../../../common/contract/records/chat-work.ts";
import { livePaneIsStale } from "../../../../../common/rules/chats/turn-liveness.ts";
import { spaceOfChat } from "../chats/listed-chats.ts";
import { tabIsClosed } from "../chats/tab-memory.ts";
import { answerWithin } from "../late-answers.ts";
import { running } from "../live/running.ts";
import { endOrphanedTurn } from "../live/running-check.ts";
import { ownState } from "../own-state.ts";
import { visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { announce } from "../view-events.ts";
import { confirmArrivals, settleHandOvers, unconfirmed } from "./hand-over.ts";
import { outbox } from "./outbox.ts";
import { nextQueued } from "./queue.ts";
import { runTurns } from "./run-turns.ts";
import { endStopHold, isAnswering, processesToStop, streamingFor } from "./send-state.ts";

export const PROCESS_POLL_MS = 2000;
const READ_TIMEOUT_MS = 8000;

export const processPoll = ownState(() => ({
  pending: false,
  /** A chat was let go while its answer was on its way, which may still call it busy. */
  outdated: false,
}));

/** Reads the chats on screen, and those whose messages depend on the answer. */
export async function refreshChatProcesses(): Promise<void> {
  if (processPoll.pending) return;
  const handedOverIn = [...outbox.handedOver.values()].map(({ chatId }) => chatId);
  const chatIds = new Set([
    ...visibleChatIds(),
    ...outbox.steering,
    ...outbox.completedQueues,
    ...handedOverIn,
  ]);

  processPoll.pending = true;
  await Promise.allSettled([...chatIds].map(readProcesses));
  processPoll.pending = false;
  if (!processPoll.outdated) return;
  processPoll.outdated = false;
  await refreshChatProcesses();
}

/** The chat takes messages again. Those that wait need not wait for the next poll too. */
export function noteChatFree(chatId: string): void {
  if (!outbox.completedQueues.has(chatId)) return;
  processPoll.outdated = processPoll.pending;
  void refreshChatProcesses();
}

/** Hands on the queue behind a turn that no loop of this window sent. */
function resumeSteeredQueue(chatId: string, { busy }: ChatProcesses): void {
  const due = outbox.steering.has(chatId) || outbox.completedQueues.has(chatId);
  // A turn's end is pushed before the chat is let go, so only a report proves that a send would be taken.
  if (!due || busy || running.sendsInFlight.has(chatId) || running.stoppingChats.has(chatId)) return;
  if (isAnswering(chatId)) return;
  outbox.steering.delete(chatId);
  outbox.completedQueues.delete(chatId);
  redraw.composer();

  const space = spaceOfChat(chatId);
  const message = nextQueued(chatId);
  if (space && message && !tabIsClosed(chatId)) void runTurns(space, { id: chatId }, message);
  else announce({ kind: "steer-dropped", chatId });
}

async function readProcesses(chatId: string): Promise<void> {
  const repoPath = spaceOfChat(chatId)?.path;
  if (!repoPath) return;
  const address = { repoPath, chatId };
  const report = await answerWithin(READ_TIMEOUT_MS, window.zpAgent.chatProcesses(address));
  // The last report stays, and with it the user's way to stop.
  if (!report?.ok) return;

  const isFirstReport = !running.processesByChat.has(chatId);
  keepReport(chatId, report);
  const sendingHere = running.sendsInFlight.has(chatId);
  const live = streamingFor(chatId);
  if (livePaneIsStale({ live, busy: report.busy, sendingHere, now: Date.now() }))
    void endOrphanedTurn(chatId);
  if (!report.busy && !sendingHere && !isAnswering(chatId))
    await settleHandOvers(address, unconfirmed(chatId));
  // A row may have been pushed while the page was loading.
  else if (isFirstReport && !sendingHere) await confirmArrivals(address, unconfirmed(chatId));
  resumeSteeredQueue(chatId, report);
}

function keepReport(chatId: string, report: ChatProcesses): void {
  const before = running.processesByChat.get(chatId);
  const changed = JSON.stringify(before) !== JSON.stringify(report);
  running.processesByChat.set(chatId, report);
  if (!isAnswering(chatId) && !processesToStop(chatId)) endStopHold(chatId);
  if (!report.reviewing && running.reviewLiveByChat.delete(chatId)) redraw.chatLive(chatId);
  if (!changed) return;
  if (report.background.length) running.backgroundWaitByChat.set(chatId, report.background);
  else running.backgroundWaitByChat.delete(chatId);
  if (linesOf(before) !== linesOf(report)) redraw.chatLive(chatId);
  else redraw.workingLine(chatId);
  redraw.composer();
}

/** Differs when a line under the chat comes or goes. */
function linesOf({ jobs = [], background = [] }: Partial<ChatProcesses> = {}): string {
  const started = jobs.filter(({ startedAt }) => startedAt > 0);
  return `${started.map(({ progress }) => Boolean(progress?.text))} ${background.length > 0}`;
}
