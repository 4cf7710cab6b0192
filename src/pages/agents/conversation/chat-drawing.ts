/*
 * Brings a pane's column into line with its chat, or resets it to a loading skeleton or the empty
 * state. The pane's view carries the turn entries and edge rows from one draw to the next, which
 * lets a live draw reuse them. Scrolling is planned before the rows change and applied after they
 * are placed, and only then does the pane record which chat it shows.
 */
import type { OpenedChat } from "../../../contract/records/chat.ts";
import { turnsOf } from "../../../rules/chats/turns.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import type { Pane } from "../model/panes.ts";
import { state } from "../model/state.ts";
import { KeptRows, placeRows } from "../turns/kept-rows.ts";
import { fitQuestionPreviews } from "../turns/rows/long-question.ts";
import { alsoToldRows } from "./also-told.ts";
import { showChatSkeleton } from "./chat-skeleton.ts";
import { contextPickerRows } from "./context-picker.ts";
import { paintFirstRun, renderEmptyState } from "./empty/empty-state.ts";
import { drawTurns, skipOffScreenTurns } from "./kept-turns.ts";
import { loadOlderAtTop, olderHistorySlot } from "./older-history.ts";
import { viewOf } from "./pane-view.ts";
import { duringWorkBlock, renderQueue } from "./queue-rows.ts";
import { planScrolling } from "./scrolling/draw-scrolling.ts";
import { rememberReadingSpot } from "./scrolling/reading-spots.ts";
import { noticeScroll } from "./scrolling/scroll-follow.ts";
import { dropHold } from "./scrolling/scroll-holds.ts";
import { setFollowing } from "./scrolling/scroll-position.ts";
import { withFoldingWork } from "./scrolling/turn-fold.ts";
import { liveRows, liveTurnToShow } from "./streaming/chat-bottom.ts";
import { paintLiveReply } from "./streaming/live-streaming.ts";

/** Draws a pane's chat. A `live` draw keeps every row whose messages did not change. */
export function renderChat(pane: Pane, { live = false } = {}): void {
  const chat = chatBodyOf(pane.chatId);
  noticeScroll(pane);
  // Runs while the former chat's rows are still in the column and shownChatId still names it.
  if (pane.shownChatId !== chat?.id) rememberReadingSpot(pane);
  // A live draw of a chat that isn't on screen yet becomes a full one, as the view's turns belong
  // to another chat.
  if (chat && !state.startFailure) drawChat(pane, chat, live && pane.shownChatId === chat.id);
  else drawNoChat(pane);
}

function drawChat(pane: Pane, chat: OpenedChat, keep: boolean): void {
  const view = viewOf(pane);
  const turns = turnsOf(chat.messages);
  // When empty, drawTurns finds no earlier turns and builds new hosts for the whole chat.
  const drawn = new Set(keep ? view.turnDom : []);
  const top = view.turnDom[0]?.host;
  const scroll = planScrolling(pane, chat, turns);

  view.turnDom = drawTurns(turns, chat, [...drawn]);
  // An unchanged turn comes back as the same entry object, so identity is enough. If only the last
  // of ten turns is running, nine are passed over and one is placed again, in the host it already
  // had.
  const redrawn = view.turnDom.filter((entry) => !drawn.has(entry));
  for (const { host, nodes } of redrawn) placeRows(host, withFoldingWork(view, host, nodes));
  skipOffScreenTurns(redrawn);

  const edges = new KeptRows(view.edgeRows);
  view.edgeRows = edges;
  // The strip for older messages and the also-told rows exclude each other: the latter wait until
  // no earlier page is left.
  placeRows(view.column, [
    ...contextPickerRows(chat, edges),
    ...(chat.historyBefore
      ? [edges.keep("older", [chat.id], () => olderHistorySlot(chat.id))]
      : alsoToldRows(chat, edges)),
    ...view.turnDom.map(({ host }) => host),
    ...liveRows(pane, liveTurnToShow(chat.id, turns.at(-1)), edges),
    duringWorkBlock(view.column),
  ]);
  paintLiveReply(view);
  renderQueue(pane);
  paintFirstRun(pane, chat);
  fitQuestionPreviews(redrawn.map(({ host }) => host));

  scroll();
  // Set before loadOlderAtTop, which finds the chat to read through shownChatId.
  pane.shownChatId = chat.id;
  // Older messages are loaded only when the top of the list has changed: a page that failed would otherwise be asked
  // for again at each event of a running turn.
  if (view.turnDom[0]?.host !== top) loadOlderAtTop(pane);
}

/**
 * Also reached with a chat at hand when the start failed. Clearing shownChatId and the kept rows
 * makes the next chat draw a full one.
 */
function drawNoChat(pane: Pane): void {
  const view = viewOf(pane);
  pane.shownChatId = null;
  view.turnDom = [];
  view.edgeRows = undefined;
  view.liveNote = null;
  dropHold(view);
  setFollowing(view, true);
  // The first test keeps a pane without a chat from matching a loadingChatId that is null too.
  if (pane.chatId && pane.chatId === loaded.loadingChatId) {
    showChatSkeleton(view);
  } else {
    view.column.replaceChildren();
    renderEmptyState(pane);
  }
}
