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
  /** Another read was asked for during this one, whose answers may be too old for it. */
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

/** The chat takes messages again. Looks at once, so that queued messages don't wait for the next poll. */
export function noteChatFree(chatId: string): void {
  if (goesByItself(chatId)) void refreshChatProcesses();
}

/** Whether a message waits for the chat to be free, and no `runTurns` that runs or is about to will send it. */
function goesByItself(chatId: string): boolean {
  const { senders, replacing } = workOf(chatId);
  return senders === 0 && replacing.length === 0 && nextQueued(chatId) !== undefined;
}

/** Sends the next queued message after a turn that this window did not start. */
function resumeSteeredQueue(chatId: string, { busy }: ChatProcesses): void {
  // The end of a turn is told before the chat takes messages again. Only this report says that it does.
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
  // The last report is kept, so that the user can still stop what it names.
  if (!report?.ok) return;

  const isFirstReport = !workOf(chatId).processes;
  keepReport(chatId, report);
  const sendingHere = workOf(chatId).senders > 0;
  const live = streamingFor(chatId);
  if (livePaneIsStale({ live, busy: report.busy, sendingHere, now: Date.now() }))
    void endOrphanedTurn(chatId);
  if (!report.busy && !sendingHere && !isAnswering(chatId))
    await settleHandOvers(address, workOf(chatId).handedOver);
  // The message may have been saved while the page was loading, and its event missed.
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

/** A text that changes when one of the job lines under the chat appears or disappears. */
function linesOf({ jobs = [] }: Partial<ChatProcesses> = {}): string {
  const started = jobs.filter(({ startedAt }) => startedAt > 0);
  return started.map(({ progress }) => Boolean(progress?.text)).join();
}
