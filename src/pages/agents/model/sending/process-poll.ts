/** Asks the main process what really runs, so that a missed event never leaves a chat working or a queue stuck. */
import type { ChatProcesses } from "../../../../contract/records/chat-work.ts";
import { livePaneIsStale } from "../../../../rules/chats/turn-liveness.ts";
import { releaseSteerHolds } from "../../conversation/scrolling/scroll-holds.ts";
import { visibleChatIds } from "../chat-panes.ts";
import { spaceOfChat } from "../chats/listed-chats.ts";
import { answerWithin } from "../late-answers.ts";
import { endOrphanedTurn } from "../live/running-check.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { confirmArrivals, settleHandOvers, unconfirmed } from "./hand-over.ts";
import { nextQueued } from "./queue.ts";
import { runTurns } from "./run-turns.ts";
import { endStopHold, isAnswering, processesToStop, streamingFor } from "./send-state.ts";

export const PROCESS_POLL_MS = 2000;
const READ_TIMEOUT_MS = 8000;

/** Reads the chats on screen, and those whose messages depend on the answer. */
export async function refreshChatProcesses(): Promise<void> {
  const { composer } = state;
  if (composer.processReadPending) return;
  const handedOverIn = [...composer.handedOver.values()].map(({ chatId }) => chatId);
  const chatIds = new Set([
    ...visibleChatIds(),
    ...state.steering,
    ...state.completedQueues,
    ...handedOverIn,
  ]);

  composer.processReadPending = true;
  await Promise.allSettled([...chatIds].map(readProcesses));
  composer.processReadPending = false;
}

/** Hands on the queue behind a turn that no loop of this window sent. */
export function resumeSteeredQueue(chatId: string, { busy, reviewing }: ChatProcesses): void {
  const due = state.steering.has(chatId) || state.completedQueues.has(chatId);
  // A turn's end is pushed before the chat is let go, so only a report proves that a send would be taken.
  if (!due || busy || reviewing || state.sendsInFlight.has(chatId) || state.stoppingChats.has(chatId)) return;
  if (isAnswering(chatId)) return;
  state.steering.delete(chatId);
  state.completedQueues.delete(chatId);
  redraw.composer();

  const space = spaceOfChat(chatId);
  const message = nextQueued(chatId);
  if (space && message && !state.closedChatIds.has(chatId)) void runTurns(space, { id: chatId }, message);
  else releaseSteerHolds(chatId);
}

async function readProcesses(chatId: string): Promise<void> {
  const repoPath = spaceOfChat(chatId)?.path;
  if (!repoPath) return;
  const address = { repoPath, chatId };
  const report = await answerWithin(READ_TIMEOUT_MS, window.zpAgent.chatProcesses(address));
  // The last report stays, and with it the person's way to stop.
  if (!report?.ok) return;

  const isFirstReport = !state.processesByChat.has(chatId);
  keepReport(chatId, report);
  const sendingHere = state.sendsInFlight.has(chatId);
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
  const changed = JSON.stringify(state.processesByChat.get(chatId)) !== JSON.stringify(report);
  state.processesByChat.set(chatId, report);
  if (!isAnswering(chatId) && !processesToStop(chatId)) endStopHold(chatId);
  if (!report.reviewing && state.reviewLiveByChat.delete(chatId)) redraw.chatLive(chatId);
  if (!changed) return;
  if (report.background.length) state.backgroundWaitByChat.set(chatId, report.background);
  else state.backgroundWaitByChat.delete(chatId);
  redraw.composer();
}
