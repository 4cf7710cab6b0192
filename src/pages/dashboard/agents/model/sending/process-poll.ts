/** Asks the main process what really runs, so that a missed event never leaves a chat working or a queue stuck. */
import type { ChatProcesses } from "../../../../../common/contract/records/chat-work.ts";
import { livePaneIsStale } from "../../../../../common/rules/chats/turn-liveness.ts";
import { spaceOfChat } from "../chats/listed-chats.ts";
import { tabIsClosed } from "../chats/tab-memory.ts";
import { answerWithin } from "../late-answers.ts";
import { ownState } from "../own-state.ts";
import { visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { announce } from "../view-events.ts";
import { chatsAtWork, parkQueue, processesFound, workOf } from "../work/chat-work.ts";
import { isAnswering, isStopping, nextQueued, streamingFor } from "../work/send-state.ts";
import { confirmArrivals, settleHandOvers } from "./hand-over.ts";
import { runTurns } from "./run-turns.ts";
import { endOrphanedTurn } from "./running-check.ts";

export const PROCESS_POLL_MS = 2000;
const READ_TIMEOUT_MS = 8000;

export const processPoll = ownState(() => ({
  pending: false,
  /** Somebody asked while the answers were on their way, which may not tell yet what has happened. */
  outdated: false,
}));

/** Reads the chats on screen, and those whose messages depend on the answer. */
export async function refreshChatProcesses(): Promise<void> {
  processPoll.outdated = processPoll.pending;
  if (processPoll.pending) return;
  const depending = [...chatsAtWork()]
    .filter(([chatId, { handedOver }]) => handedOver.length > 0 || goesByItself(chatId))
    .map(([chatId]) => chatId);
  const chatIds = new Set([...visibleChatIds(), ...depending]);

  processPoll.pending = true;
  await Promise.allSettled([...chatIds].map(readProcesses));
  processPoll.pending = false;
  if (processPoll.outdated) await refreshChatProcesses();
}

/** The chat takes messages again. Those that wait need not wait for the next poll too. */
export function noteChatFree(chatId: string): void {
  if (goesByItself(chatId)) void refreshChatProcesses();
}

/** A message waits for the chat to be free, and no loop of this window will send it. */
function goesByItself(chatId: string): boolean {
  return workOf(chatId).senders === 0 && nextQueued(chatId) !== undefined;
}

/** Hands on the queue behind a turn that no loop of this window sent. */
function resumeSteeredQueue(chatId: string, { busy }: ChatProcesses): void {
  // A turn's end is pushed before the chat is let go, so only a report proves that a send would be taken.
  if (!goesByItself(chatId) || busy || isAnswering(chatId) || isStopping(chatId)) return;
  const space = spaceOfChat(chatId);
  const message = nextQueued(chatId);
  if (space && message && !tabIsClosed(chatId)) return void runTurns(space, { id: chatId }, message);
  parkQueue(chatId, "held");
  announce({ kind: "steer-dropped", chatId });
}

async function readProcesses(chatId: string): Promise<void> {
  const repoPath = spaceOfChat(chatId)?.path;
  if (!repoPath) return;
  const address = { repoPath, chatId };
  const report = await answerWithin(READ_TIMEOUT_MS, window.zpAgent.chatProcesses(address));
  // The last report stays, and with it the user's way to stop.
  if (!report?.ok) return;

  const isFirstReport = !workOf(chatId).processes;
  keepReport(chatId, report);
  const sendingHere = workOf(chatId).senders > 0;
  const live = streamingFor(chatId);
  if (livePaneIsStale({ live, busy: report.busy, sendingHere, now: Date.now() }))
    void endOrphanedTurn(chatId);
  if (!report.busy && !sendingHere && !isAnswering(chatId))
    await settleHandOvers(address, workOf(chatId).handedOver);
  // A row may have been pushed while the page was loading.
  else if (isFirstReport && !sendingHere) await confirmArrivals(address, workOf(chatId).handedOver);
  resumeSteeredQueue(chatId, report);
}

function keepReport(chatId: string, report: ChatProcesses): void {
  const { processes: before } = workOf(chatId);
  processesFound(chatId, report);
  if (JSON.stringify(before) === JSON.stringify(report)) return;
  if (linesOf(before) !== linesOf(report)) redraw.chatLive(chatId);
  else redraw.workingLine(chatId);
  redraw.composer();
}

/** Differs when a line under the chat comes or goes. */
function linesOf({ jobs = [] }: Partial<ChatProcesses> = {}): string {
  const started = jobs.filter(({ startedAt }) => startedAt > 0);
  return started.map(({ progress }) => Boolean(progress?.text)).join();
}
