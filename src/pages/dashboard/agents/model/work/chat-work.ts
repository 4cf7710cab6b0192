/**
 * What each chat is doing: its agent, and the user's messages on their way to it. The functions below are all the ways
 * in which that changes. Other files see it read-only, mostly through `send-state.ts`.
 */
import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import type { LiveReview } from "../../../../../common/contract/records/chat-event.ts";
import type { ChatProcesses, WaitItem } from "../../../../../common/contract/records/chat-work.ts";
import { type AgentCli, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { type LiveTurn, newLiveTurn } from "./live-turn.ts";
import type { ComposerMessage, Unsent } from "./unsent.ts";
import { readUnsent, storeUnsent } from "./unsent-store.ts";

/** Nothing of the agent runs. A job or a review may. */
interface Resting {
  is: "resting";
}

export type TurnPhase =
  /** This window has sent a message, and the main process has not said yet that its turn runs. */
  | { is: "starting"; turn: LiveTurn }
  | { is: "working"; turn: LiveTurn }
  /** The model is idle until a job ends. With `isLetGo` the turn is being ended for a message, and the job goes on. */
  | { is: "waiting"; turn: LiveTurn; isLetGo: boolean };

/** Stop was pressed. `what` was running then, and goes on until the main process says that it has ended. */
interface Stopping {
  is: "stopping";
  what: Resting | TurnPhase;
  /** The main process ends jobs too. */
  endsJobs?: boolean;
  /** A timer, set once the main process has taken the stop. When it fires, Stop can be pressed again. */
  giveUp?: number;
}

export interface ChatWork {
  phase: Resting | TurnPhase | Stopping;
  /** The messages that wait, in their order. Those that aren't parked go by themselves once the chat is free. */
  queue: readonly ComposerMessage[];
  /** The message that goes after the running turn however that ends, as when the turn is stopped for it. */
  next?: ComposerMessage;
  /** Messages that were given to the main process and are not yet seen in the chat. */
  handedOver: readonly ComposerMessage[];
  /** Messages that replace others of the chat. Each is sent as soon as those are deleted. */
  replacing: readonly ComposerMessage[];
  /** How many loops of `runTurns` send the chat's messages. One may still end its turn as the next begins. */
  senders: number;

  /** A finished turn left a job running. */
  jobRunning: boolean;
  /** A card of the running turn waits for the user. */
  asksUser: boolean;
  /** What the agent left running. When it ends, the agent goes on by itself. */
  background: readonly WaitItem[];
  /** The chat's processes as the last poll found them. */
  processes?: Readonly<ChatProcesses>;
  review?: Review;
}

type Review = LiveReview & { anchorId: string };

const RESTING: Resting = { is: "resting" };

/** How long the stop square stays busy for work that doesn't end, before it can be pressed again. */
export const STOP_HOLD_MS = 10_000;

const nothing = (): ChatWork => ({
  phase: RESTING,
  queue: [],
  handedOver: [],
  replacing: [],
  senders: 0,
  jobRunning: false,
  asksUser: false,
  background: [],
});
const AT_REST: Readonly<ChatWork> = nothing();

const works = ownState(() => ({ byChat: new Map<string, ChatWork>() }));

export function workOf(chatId: string | null | undefined): Readonly<ChatWork> {
  return works.byChat.get(chatId ?? "") ?? AT_REST;
}

export function chatsAtWork(): ReadonlyMap<string, Readonly<ChatWork>> {
  return works.byChat;
}

/** What runs, also while it is being stopped. */
export function runningPhase({ phase }: Readonly<ChatWork>): Readonly<Resting | TurnPhase> {
  return phase.is === "stopping" ? phase.what : phase;
}

export function turnOf(work: Readonly<ChatWork>): LiveTurn | undefined {
  const phase = runningPhase(work);
  return phase.is === "resting" ? undefined : phase.turn;
}

// Turns

/** This window gives a message to the main process. */
export function turnSent(chatId: string, turn: LiveTurn): void {
  const work = change(chatId);
  work.next = undefined;
  unpark(work.queue.filter(({ parked }) => parked === "paused"));
  setSending(work, { is: "starting", turn });
}

/** The main process says that a turn runs. Returns whether this window had not sent it. */
export function turnBegan(chatId: string, startedAt: number): boolean {
  const work = change(chatId);
  const phase = runningPhase(work);
  if (phase.is === "starting") goOn(work, { ...phase, is: "working" });
  if (phase.is !== "resting") return false;
  setSending(work, { is: "working", turn: newLiveTurn(chatId, startedAt) });
  return true;
}

export function jobWaits(chatId: string, isWaiting: boolean): void {
  const work = change(chatId);
  const phase = runningPhase(work);
  if (phase.is === "resting") return;
  const { turn } = phase;
  goOn(work, isWaiting ? { is: "waiting", turn, isLetGo: false } : { is: "working", turn });
  redraw.composer();
}

/** Notes that a turn which waits for a job is being ended for a message of the user's, or no longer is. */
export function letJobGo(chatId: string, isLetGo: boolean): void {
  const work = change(chatId);
  const phase = runningPhase(work);
  if (phase.is === "waiting") goOn(work, { ...phase, isLetGo });
}

/**
 * After a turn that failed, was stopped, asks the user something or got lost, the queue waits for the user.
 * Only a message that was to follow however the turn ends is still sent.
 */
export function turnEnded(chatId: string, queueGoesOn: boolean): void {
  const work = change(chatId);
  if (queueGoesOn) takeUpQueue(chatId, { goesOn: true });
  else if (!work.next) parkQueue(chatId, "paused");
  setSending(work, RESTING);
}

/** A message was refused because the chat already has a turn. The working line now shows that turn. */
export function otherTurnRuns(chatId: string): void {
  const work = change(chatId);
  const phase = runningPhase(work);
  if (phase.is === "starting") goOn(work, { ...phase, is: "working" });
}

/** Makes the chat's queue wait for the user. Messages that are `held` stay so when the others are paused. */
export function parkQueue(chatId: string, how: "held" | "paused"): void {
  const work = change(chatId);
  work.next = undefined;
  for (const message of work.queue) if (message.parked !== "held") message.parked = how;
  saveUnsent();
  redraw.composer();
  redraw.soon.lists();
}

/** Adds one to the chat's `senders`, until the returned function is called. */
export function beginSending(chatId: string): () => void {
  change(chatId).senders++;
  return () => {
    change(chatId).senders--;
    redraw.composer();
  };
}

/** Every change between answering and not goes through here. */
function setSending(work: ChatWork, phase: Resting | TurnPhase): void {
  const { phase: before } = work;
  const isStopOnItsWay = before.is === "stopping" && before.giveUp === undefined;
  if (phase.is === "resting" && isStopOnItsWay) before.what = phase;
  else {
    if (before.is === "stopping") clearTimeout(before.giveUp);
    work.phase = phase;
  }
  // The last poll still saw this turn run. Unchanged, it would keep the stop square up until the next one.
  if (phase.is === "resting" && work.processes) work.processes = { ...work.processes, busy: false };
  redraw.composer();
  if (phase.is === "starting") redraw.soon.lists();
  else redraw.lists();
}

/** Puts the turn into another phase. If it is being stopped, it still is. */
function goOn(work: ChatWork, phase: TurnPhase): void {
  if (work.phase.is === "stopping") work.phase.what = phase;
  else work.phase = phase;
}

// Stopping

/**
 * Begins a stop. Unless it makes way for a message, the queue then waits for the user. Returns what
 * `stopTaken` and `stopFailed` need, or nothing while an earlier stop is on its way.
 */
export function stopAsked(chatId: string, { forMessage }: { forMessage: boolean }): Stopping | undefined {
  const work = change(chatId);
  const { phase } = work;
  if (phase.is === "stopping" && phase.giveUp === undefined) return undefined;
  if (phase.is === "stopping") clearTimeout(phase.giveUp);
  if (!forMessage) parkQueue(chatId, "held");
  work.phase = { is: "stopping", what: runningPhase(work) };
  redraw.composer();
  return work.phase;
}

/**
 * The agent ends its turn by itself, because the user has denied its request. What the user writes now is
 * sent first. Messages that wait already follow it if they are `paused`, and stay behind if they are `held`.
 */
export function agentStopsItself(chatId: string, waiting: "held" | "paused"): void {
  parkQueue(chatId, waiting);
  const stop = stopAsked(chatId, { forMessage: true });
  if (stop) stopTaken(chatId, stop, { endsJobs: false });
}

export function stopTaken(chatId: string, stop: Stopping, { endsJobs }: { endsJobs: boolean }): void {
  const work = change(chatId);
  if (work.phase !== stop) return;
  stop.endsJobs = endsJobs;
  stop.giveUp = window.setTimeout(() => endStop(work, stop), STOP_HOLD_MS);
  endStopHold(work);
  redraw.composer();
}

/** What was to be stopped goes on. Messages that the stop has made wait for the user still do. */
export function stopFailed(chatId: string, stop: Stopping): void {
  const work = change(chatId);
  if (work.phase !== stop) return;
  if (stop.what.is !== "resting") work.next = undefined;
  endStop(work, stop);
}

function endStop(work: ChatWork, stop: Stopping): void {
  if (work.phase !== stop) return;
  clearTimeout(stop.giveUp);
  work.phase = stop.what;
  redraw.composer();
}

/** A stop that was taken is over as soon as nothing is left of what it was to stop. */
function endStopHold(work: ChatWork): void {
  const { phase, processes } = work;
  if (phase.is !== "stopping" || phase.giveUp === undefined) return;
  const isLeft = turnOf(work) || (phase.endsJobs && processes?.jobs.length);
  if (!isLeft) endStop(work, phase);
}

// Beside the turn

export function jobRuns(chatId: string, isRunning: boolean): void {
  change(chatId).jobRunning = isRunning;
  redraw.lists();
}

export function agentAsks(chatId: string, waiting: boolean): void {
  change(chatId).asksUser = waiting;
  redraw.lists();
}

/** Returns whether anything changed. */
export function backgroundWaits(chatId: string, items: readonly WaitItem[]): boolean {
  const work = change(chatId);
  if (JSON.stringify(items) === JSON.stringify(work.background)) return false;
  work.background = items;
  return true;
}

export function reviewRuns(chatId: string, review: Review | undefined): void {
  change(chatId).review = review;
}

export function processesFound(chatId: string, report: ChatProcesses): void {
  const work = change(chatId);
  work.processes = report;
  endStopHold(work);
}

// The user's messages

/**
 * A message that is written while the agent is being stopped is what the user wants instead. So it is sent as
 * soon as the turn has ended.
 */
export function enqueue(chatId: string, message: ComposerMessage): void {
  const work = change(chatId);
  if (work.phase.is === "stopping" && work.phase.what.is !== "resting") work.next ??= message;
  setQueue(chatId, [...work.queue, message]);
  productEvent("agent_message_queued", { queue_depth: work.queue.length });
}

/** Makes the message the one that goes next, whether it was in the queue or not. */
export function putFirst(chatId: string, message: ComposerMessage): void {
  setQueue(chatId, [message, ...workOf(chatId).queue.filter(({ id }) => id !== message.id)]);
}

/** Sends the queue's first message as soon as the running turn is over, however that ends. */
export function sendNext(chatId: string, message: ComposerMessage): void {
  change(chatId).next = message;
  unpark([message]);
  redraw.composer();
}

/**
 * Returns whether the message was to be sent however the running turn ends. All others are sent by themselves
 * only if it ends well.
 */
export function leaveQueue(chatId: string, id: string): boolean {
  const work = change(chatId);
  if (!work.queue.some((message) => message.id === id)) return false;
  const wasNext = work.next?.id === id;
  if (wasNext) work.next = undefined;
  if (wasNext && runningPhase(work).is === "resting") parkQueue(chatId, "paused");
  setQueue(chatId, without(work.queue, id));
  return wasNext;
}

/** The user sends a parked message. The messages behind it follow, and those before it stay parked. */
export function unparkFrom(chatId: string, message: ComposerMessage): void {
  const { queue } = workOf(chatId);
  const at = queue.indexOf(message);
  for (const passedOver of queue.slice(0, at)) if (passedOver.parked) hold(passedOver);
  unpark(queue.slice(at));
}

/** From now on the messages are sent without the user. */
export function unpark(messages: readonly ComposerMessage[]): void {
  for (const message of messages) message.parked = undefined;
  saveUnsent();
}

/**
 * Decides on the messages that were waiting when the page last ended: `goesOn` says whether the turn before
 * them runs or has ended well.
 */
export function takeUpQueue(chatId: string, { goesOn }: { goesOn: boolean }): void {
  const left = workOf(chatId).queue.filter(({ parked }) => parked === "left");
  for (const message of left) message.parked = goesOn ? undefined : "held";
  if (left.length > 0) saveUnsent();
}

/** The messages that wait for one agent go to another. Each keeps its mode and approval level. */
export function redirectQueue(chatId: string, from: AgentCli, settings: Partial<ComposerSettings>): void {
  for (const message of workOf(chatId).queue) {
    const { coderChoiceId, mode, approvalLevel } = message.settings;
    if (cliOf(coderChoiceId ?? "") === from)
      message.settings = { ...settings, ...(mode && { mode }), ...(approvalLevel && { approvalLevel }) };
  }
  saveUnsent();
}

/** From now on the message is sent only by the user. */
export function hold(message: ComposerMessage): void {
  message.parked = "held";
}

/** The main process gets the message. Until its row is seen in the chat, it stays on record. */
export function messageHandedOver(chatId: string, message: ComposerMessage): void {
  const work = change(chatId);
  work.handedOver = [...without(work.handedOver, message.id), message];
  saveUnsent();
}

/** The main process did not take the message, which now waits for the user. */
export function messageRefused(chatId: string, message: ComposerMessage): void {
  forgetHandOver(chatId, message.id);
  hold(message);
  putFirst(chatId, message);
}

/** The message goes to the running turn. It stays in the queue until the agent reads it or the turn ends. */
export function joinBegins(chatId: string, message: ComposerMessage): void {
  message.joining = true;
  messageHandedOver(chatId, message);
}

/** The message is saved in its chat: the agent read it in mid-turn, or its own turn began. */
export function arrived(chatId: string, id: string): void {
  forgetHandOver(chatId, id);
  leaveQueue(chatId, id);
  saveUnsent();
}

/** The running turn did not take the message. It waits for one of its own. */
export function returnJoined(chatId: string, id: string): void {
  const message = workOf(chatId).queue.find((waiting) => waiting.id === id);
  if (!message) return;
  message.joining = false;
  forgetHandOver(chatId, id);
  saveUnsent();
  redraw.composer();
}

/** Marks a joined message while the agent is asked to give it back. */
export function takingBack(message: ComposerMessage, isOnItsWay: boolean): void {
  message.takingBack = isOnItsWay;
}

/** Marks a message while a side run finds out whether the conversation answers it. */
export function asking(message: ComposerMessage, isAsked: boolean): void {
  message.asking = isAsked;
  redraw.composer();
}

/** The message goes another way, so its side run is not needed. */
export function stopAsking(message: ComposerMessage): void {
  if (!message.asking) return;
  message.asking = false;
  window.zpAgent.chatSideCancel({ askId: message.id }).catch(() => {});
}

/** Stores a message while those that it replaces are being deleted from the chat. */
export function replaceBegins(chatId: string, message: ComposerMessage): void {
  const work = change(chatId);
  // Held, since only the user can send it if the page ends before the deletion is done.
  work.replacing = [...work.replacing, { ...message, parked: "held" }];
  saveUnsent();
}

/**
 * If the message is being sent, this doesn't save: the send does, and until then the old copy stays on disk.
 */
export function replaceEnds(chatId: string, { id }: ComposerMessage, { isSent }: { isSent: boolean }): void {
  const work = change(chatId);
  work.replacing = without(work.replacing, id);
  if (!isSent) saveUnsent();
}

/** Drops all unsent messages of a chat that was deleted. */
export function forgetQueue(chatId: string): void {
  change(chatId).handedOver = [];
  setQueue(chatId, []);
}

/** Brings back what was on its way when the page last ended. */
export function loadQueues(): void {
  const { queued, handedOver } = readUnsent();
  for (const { chatId, message } of queued) change(chatId).queue = [...workOf(chatId).queue, message];
  for (const { chatId, message } of handedOver)
    change(chatId).handedOver = [...workOf(chatId).handedOver, message];
  // Stored now, or a reload right after the restart would forget that they are parked.
  saveUnsent();
}

function setQueue(chatId: string, messages: readonly ComposerMessage[]): void {
  for (const message of workOf(chatId).queue) if (!messages.includes(message)) stopAsking(message);
  change(chatId).queue = messages;
  saveUnsent();
  redraw.composer();
  // A chat whose message waits for the user says so in its row.
  redraw.soon.lists();
  // In an empty chat the queue takes the welcome's place.
  redraw.chatLive(chatId);
}

function forgetHandOver(chatId: string, id: string): void {
  const work = change(chatId);
  work.handedOver = without(work.handedOver, id);
}

function saveUnsent(): void {
  const all = [...works.byChat];
  const unsent = (pick: (work: ChatWork) => readonly ComposerMessage[]): Unsent[] =>
    all.flatMap(([chatId, work]) => pick(work).map((message) => ({ chatId, message })));
  storeUnsent({
    queued: unsent(({ replacing, queue }) => [...replacing, ...queue]),
    handedOver: unsent(({ handedOver }) => handedOver),
  });
}

function without(messages: readonly ComposerMessage[], id: string): ComposerMessage[] {
  return messages.filter((message) => message.id !== id);
}

function change(chatId: string): ChatWork {
  const work = works.byChat.get(chatId) ?? nothing();
  works.byChat.set(chatId, work);
  return work;
}
