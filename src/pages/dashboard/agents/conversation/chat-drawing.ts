import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import type { UserMessage } from "../../../../common/contract/records/chat-message.ts";
import { lastPassed } from "../../../../common/rules/chats/landmarks.ts";
import { type Turn, turnsOf } from "../../../../common/rules/chats/turns.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import type { Pane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { sideAnswersOf } from "../model/sending/ask-aside.ts";
import { state } from "../model/state.ts";
import { streamingFor } from "../model/work/send-state.ts";
import { KeptRows, placeRows } from "../turns/kept-rows.ts";
import { settleMessageEditor } from "../turns/replies/message-edit.ts";
import { offerReplies } from "../turns/replies/reply-buttons.ts";
import { fitQuestionPreviews } from "../turns/rows/long-question.ts";
import { alsoToldRows, originRows } from "./also-told.ts";
import { showChatSkeleton } from "./chat-skeleton.ts";
import { contextPickerRows } from "./context-picker.ts";
import { paintFirstRun, renderEmptyState } from "./empty/empty-state.ts";
import { drawTurns, firstId, hasMoreToDraw, outdated, skipOffScreenTurns } from "./kept-turns.ts";
import { marksIn } from "./marked-words.ts";
import { loadOlderAtTop, olderHistorySlot } from "./older-history.ts";
import { viewOf } from "./pane-view.ts";
import { duringWorkBlock, renderQueue } from "./queue-rows.ts";
import { planScrolling } from "./scrolling/draw-scrolling.ts";
import { successorOf } from "./scrolling/reader-place.ts";
import { readingSpotFor, rememberReadingSpot } from "./scrolling/reading-spots.ts";
import { noticeScroll } from "./scrolling/scroll-follow.ts";
import { dropHold } from "./scrolling/scroll-holds.ts";
import { setFollowing } from "./scrolling/scroll-position.ts";
import { withFoldingWork } from "./scrolling/turn-fold.ts";
import { sideAnswerRows } from "./side-answers.ts";
import { liveRows, liveTurnToShow } from "./streaming/chat-bottom.ts";
import { liveReviewRows } from "./streaming/live-review.ts";
import { paintLiveReply } from "./streaming/live-streaming.ts";

/** Draws a pane's chat. A `live` draw keeps every row whose messages did not change. */
export function renderChat(pane: Pane, { live = false } = {}): void {
  const chat = chatBodyOf(pane.chatId);
  noticeScroll(pane);
  if (pane.shownChatId !== chat?.id) rememberReadingSpot(pane);
  if (chat && !state.startFailure) drawChat(pane, chat, live && pane.shownChatId === chat.id);
  else drawNoChat(pane);
  settleMessageEditor(pane);
}

function drawChat(pane: Pane, chat: OpenedChat, keep: boolean, endsOpening = false): void {
  const view = viewOf(pane);
  keep &&= view.isForeign === chat.isForeign;
  view.isForeign = chat.isForeign;
  const asked = messageOnItsWay(chat);
  const messages = asked ? [...chat.messages, asked] : chat.messages;
  const turns = turnsOf(messages);
  const drawn = new Set(keep ? view.turnDom : outdated(pane.shownChatId === chat.id ? view.turnDom : []));
  const top = view.turnDom[0]?.host;
  const scroll = planScrolling(pane, chat, turns);

  const isNew = pane.shownChatId !== chat.id;
  view.isOpening = isNew ? turns.length > 1 && !readingSpotFor(chat) : view.isOpening && !endsOpening;

  view.turnDom = drawTurns(turns, chat, [...drawn], {
    readAt: () => turnBeingRead(pane, chat, turns),
    newestOnly: view.isOpening,
  });
  // The message on its way has buttons that only work once the chat has it.
  if (asked) view.turnDom.at(-1)!.nodes[0]!.inert = true;
  const redrawn = view.turnDom.filter((entry) => !drawn.has(entry));
  for (const { host, nodes } of redrawn) placeRows(host, withFoldingWork(view, host, nodes));
  skipOffScreenTurns(redrawn);

  const streamed = view.liveNote?.node;
  const markAgain = streamed && marksIn(streamed);
  const edges = new KeptRows(view.edgeRows);
  view.edgeRows = edges;
  const asides = sideAnswersOf(chat);
  const rows = [
    ...contextPickerRows(chat, edges),
    ...(chat.historyBefore
      ? [edges.keep("older", [chat.id], () => olderHistorySlot(chat.id))]
      : alsoToldRows(chat, edges)),
    ...view.turnDom.flatMap(({ host, turn, running }) => [
      host,
      ...liveReviewRows(chat.id, turn, edges),
      ...(running ? [] : sideAnswerRows(asides, turn, chat.cwd, edges)),
    ]),
    ...liveRows(pane, liveTurnToShow(chat.id, turns.at(-1)), edges),
    ...sideAnswerRows(asides, view.turnDom.find(({ running }) => running)?.turn, chat.cwd, edges),
    ...originRows(chat, edges),
    ...unsavedRows(chat, edges),
    duringWorkBlock(view.column),
  ];
  placeRows(view.column, rows);
  const saved = markAgain && successorOf(streamed, view.column);
  if (saved && saved !== streamed) markAgain(saved);
  paintLiveReply(view);
  renderQueue(pane);
  paintFirstRun(pane, chat);
  // Turns that were kept and ask nothing needn't be searched for questions.
  const settled = new Set(
    view.turnDom.filter((entry) => drawn.has(entry) && !entry.asks).map(({ host }) => host),
  );
  offerReplies(
    view.column,
    rows.filter((row) => !settled.has(row)),
    { ...chat, messages },
  );
  fitQuestionPreviews(
    redrawn.map(({ host }) => host),
    view.scroller.clientHeight,
  );

  scroll();
  pane.shownChatId = chat.id;
  if (view.isOpening) {
    if (isNew) finishOpening(pane);
    return;
  }
  // Older messages are loaded only when the top of the list has changed: a page that failed would otherwise be asked
  // for again at each event of a running turn.
  if (endsOpening || view.turnDom[0]?.host !== top) loadOlderAtTop(pane);
  drawTurnsNearby(pane);
}

/** A warning that stays until a save works again. */
function unsavedRows({ id, unsaved }: OpenedChat, rows: KeptRows): HTMLElement[] {
  if (!unsaved) return [];
  const words = h("p", {}, `The latest chat changes could not be saved. ${unsaved}`);
  const row = () => h("div", { class: "agent-msg-error" }, iconElement("warning"), words);
  return [rows.keep("unsaved", [id, unsaved], row)];
}

/** What the user has just sent, while the main process is saving it. */
function messageOnItsWay({ id, messages }: OpenedChat): UserMessage | undefined {
  const asked = streamingFor(id)?.asked;
  const isSaved = messages.some((message) => message.role === "user" && message.sendId === asked?.id);
  return isSaved ? undefined : asked;
}

/** Has the turns drawn that were put off and that the reader has come near to. Returns whether there are any. */
export function drawTurnsNearby(pane: Pane): boolean {
  const chat = chatBodyOf(pane.chatId);
  const { turnDom } = viewOf(pane);
  if (!chat || chat.id !== pane.shownChatId) return false;
  const turns = () => turnDom.map(({ turn }) => turn);
  const hasMore = hasMoreToDraw(turnDom, () => turnBeingRead(pane, chat, turns()));
  if (hasMore) redraw.chatLive(chat.id);
  return hasMore;
}

/** A newest turn that fills the view is all that a switch has to wait for. The others follow once it is on screen. */
function finishOpening(pane: Pane): void {
  const view = viewOf(pane);
  const newest = view.turnDom.at(-1)!.host;
  function drawOthers(): void {
    const chat = chatBodyOf(pane.chatId);
    if (chat?.id === pane.shownChatId && view.isOpening && !pane.closed.aborted)
      drawChat(pane, chat, true, true);
  }
  if (newest.offsetHeight <= view.scroller.clientHeight) drawOthers();
  else requestAnimationFrame(() => setTimeout(drawOthers));
}

/** The index of the turn at which the view stands, or is about to open. */
function turnBeingRead(pane: Pane, chat: OpenedChat, turns: Turn[]): number {
  const { turnDom, scroller, following } = viewOf(pane);
  let id: string | undefined;
  if (pane.shownChatId !== chat.id) id = readingSpotFor(chat)?.fromId;
  else if (!following && turnDom.length) {
    const edge = scroller.getBoundingClientRect().top;
    const passed = lastPassed(turnDom.length, (at) => turnDom[at]!.host.getBoundingClientRect().top <= edge);
    id = firstId(turnDom[Math.max(0, passed)]!.turn);
  }
  const index = turns.findIndex((turn) => firstId(turn) === id);
  return index < 0 ? turns.length - 1 : index;
}

function drawNoChat(pane: Pane): void {
  const view = viewOf(pane);
  pane.shownChatId = null;
  view.turnDom = [];
  view.isOpening = false;
  view.edgeRows = undefined;
  view.liveNote = null;
  dropHold(view);
  setFollowing(view, true);
  if (pane.chatId && pane.chatId === loaded.loadingChatId) {
    showChatSkeleton(view);
  } else {
    view.column.replaceChildren();
    renderEmptyState(pane);
  }
}
