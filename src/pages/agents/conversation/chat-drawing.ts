import type { OpenedChat } from "../../../contract/records/chat.ts";
import { turnsOf } from "../../../rules/turns.ts";
import { duringWorkBlock, renderQueue } from "../composer/queue-rows.ts";
import { type Pane, pane } from "../shell/panes.ts";
import { state } from "../shell/state.ts";
import { activeChatBody } from "../sidebar/selection.ts";
import { KeptRows, placeRows } from "../turns/kept-rows.ts";
import { fitQuestionPreviews } from "../turns/long-question.ts";
import { liveRows, liveTurnToShow } from "./chat-bottom.ts";
import { showChatSkeleton } from "./chat-skeleton.ts";
import { planScrolling } from "./draw-scrolling.ts";
import { paintFirstRun, renderEmptyState } from "./empty-state.ts";
import { drawTurns } from "./kept-turns.ts";
import { paintLiveReply } from "./live-streaming.ts";
import { loadOlderAtTop, olderHistorySlot } from "./older-history.ts";
import { rememberReadingSpot } from "./reading-spots.ts";
import { noticeScroll } from "./scroll-follow.ts";
import { dropHold } from "./scroll-holds.ts";
import { setFollowing } from "./scroll-position.ts";
import { withFoldingWork } from "./turn-fold.ts";

/** Draws the chat of the pane being drawn. A `live` draw keeps every row whose messages did not change. */
export function renderChat({ live = false } = {}): void {
  const owner = pane();
  const chat = activeChatBody();
  noticeScroll(owner);
  if (owner.shownChatId !== chat?.id) rememberReadingSpot(owner);
  if (chat && !state.startFailure) drawChat(owner, chat, live && owner.shownChatId === chat.id);
  else drawNoChat(owner);
}

function drawChat(owner: Pane, chat: OpenedChat, keep: boolean): void {
  const { view } = owner;
  const turns = turnsOf(chat.messages);
  const drawn = keep ? view.turnDom : [];
  const scroll = planScrolling(owner, chat, turns);

  const edges = new KeptRows(view.edgeRows);
  view.edgeRows = edges;
  view.turnDom = drawTurns(turns, chat, drawn);
  const rows = [
    ...(chat.historyBefore ? [edges.keep("older", [chat.id], () => olderHistorySlot(chat.id))] : []),
    ...view.turnDom.flatMap(({ nodes }) => nodes),
    ...liveRows(view, liveTurnToShow(chat.id, turns.at(-1)), edges),
    duringWorkBlock(view.column),
  ];
  placeRows(view.column, withFoldingWork(view, rows));
  paintLiveReply(view);
  renderQueue();
  paintFirstRun(view.empty, chat);
  fitQuestionPreviews(view.column);

  scroll();
  owner.shownChatId = chat.id;
  // Only with a new top: a page that failed would otherwise be asked for again at each event of a running turn.
  if (view.turnDom[0]?.nodes[0] !== drawn[0]?.nodes[0]) loadOlderAtTop(owner);
}

function drawNoChat(owner: Pane): void {
  const { view } = owner;
  owner.shownChatId = null;
  view.turnDom = [];
  view.edgeRows = undefined;
  view.liveNote = null;
  dropHold(view);
  setFollowing(view, true);
  if (state.activeChatId && state.activeChatId === state.conversation.loadingChatId) {
    showChatSkeleton(view);
  } else {
    view.column.replaceChildren();
    renderEmptyState(view.empty);
  }
}
