/** Where the view goes in one draw of a chat: noted before the rows are replaced, carried out after. */

import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { Turn } from "../../../../../common/rules/chats/turns.ts";
import type { ReadingSpot } from "../../model/chats/loaded-chats.ts";
import { TURN_ID_PREFIX } from "../../model/frame.ts";
import { ownState } from "../../model/own-state.ts";
import type { Pane } from "../../model/panes.ts";
import { unfolded } from "../../turns/render-turn.ts";
import { isEditingIn } from "../../turns/replies/message-edit.ts";
import type { PaneView } from "../pane-view.ts";
import { viewOf } from "../pane-view.ts";
import { glideChatToBottom, stopGlide } from "./glide.ts";
import { type PlacedRow, placed, rowsInView, successorOf } from "./reader-place.ts";
import { readingSpotFor, restoreReadingSpot } from "./reading-spots.ts";
import { dropHold, easeChatShrink, stopShrink } from "./scroll-holds.ts";
import {
  distanceToEnd,
  fitsView,
  holdRowAt,
  moveView,
  pinChatToBottom,
  setFollowing,
} from "./scroll-position.ts";
import { foldAway } from "./turn-fold.ts";

/** The pane just before a draw of the chat it already shows. */
interface Before {
  scrollTop: number;
  height: number;
  /** The running turn's newest words, and how much of the conversation lay below their top. */
  words?: PlacedRow & { below: number };
  /** What a reader further up has on screen; the first that outlasts the draw stays where it is. */
  anchors: PlacedRow[];
  /** The rows above the words, when this draw ends their turn. */
  work: HTMLElement[];
}

export const nextDraw = ownState(() => ({
  /** The chat whose next draw goes to the newest line, wherever the reader is. */
  forceScroll: null as string | null,
  /** The chat whose next move to the newest line glides. */
  glideFor: null as string | null,
}));

/** Returns what to call once the new rows are in. */
export function planScrolling(pane: Pane, chat: OpenedChat, turns: Turn[]): () => void {
  const view = viewOf(pane);
  const forced = nextDraw.forceScroll === chat.id;
  if (forced) nextDraw.forceScroll = null;

  if (pane.shownChatId !== chat.id) {
    const spot = forced ? undefined : readingSpotFor(chat);
    return () => openAt(view, chat.id, spot);
  }
  // The turns above are now drawn where there was only room for them, and nothing may seem to move.
  if (view.isOpening && view.following) return () => openAt(view, chat.id, undefined);
  if (forced || isEditingIn(chat.id)) setFollowing(view, forced);
  const before = measure(view, turns);
  return () => carryOn(view, chat.id, before);
}

function openAt(view: PaneView, chatId: string, spot: ReadingSpot | undefined): void {
  // A message that landed while the chat was off screen is no reason to open it in motion.
  if (nextDraw.glideFor === chatId) nextDraw.glideFor = null;
  stopGlide(view);
  stopShrink(view);
  dropHold(view);
  setFollowing(view, !spot);
  if (spot) restoreReadingSpot(view, spot);
  else pinChatToBottom(view);
  showNewRequest(view);
  followWhenAtEnd(view);
}

function measure(view: PaneView, turns: Turn[]): Before {
  const running = view.turnDom.find((drawn) => drawn.running);
  const note = view.liveNote?.node ?? running?.nodes.findLast((row) => row.matches(".agent-note"));
  const { bottom, height } = view.column.getBoundingClientRect();
  const words = note && { ...placed(note), below: bottom - note.getBoundingClientRect().top };
  const inView = view.following ? [] : rowsInView(view);
  const readsWords = words && (view.following || isBeingRead(view, words.row));
  const anchors = readsWords ? [words, ...inView] : inView;
  const before = { scrollTop: view.scroller.scrollTop, height, words, anchors, work: [] };

  const closing = running && turns.findLast(({ user }) => user?.id === running.turn.user?.id)?.meta;
  if (!closing) return before;
  const work = running.nodes.slice(
    running.nodes.findLastIndex((row) => row.id.startsWith(TURN_ID_PREFIX)) + 1,
  );
  if (readsWords)
    return { ...before, work: work.includes(words.row) ? work.slice(0, work.indexOf(words.row)) : work };
  // Work that somebody is in the middle of reading is not folded away under their eyes.
  if (inView.some(({ row }) => work.some((part) => part.contains(row)))) unfolded.closingIds.add(closing.id);
  return before;
}

/** Whether the row reaches into the upper half of the view. */
function isBeingRead({ scroller }: PaneView, row: HTMLElement): boolean {
  const view = scroller.getBoundingClientRect();
  const { top, bottom } = row.getBoundingClientRect();
  return bottom > view.top && top < view.top + view.height / 2;
}

function carryOn(view: PaneView, chatId: string, before: Before): void {
  const words = before.words && successorOf(before.words.row, view.column);
  const takenOut = before.work.filter((row) => !row.isConnected);
  if (words && before.words) foldAway(view, { row: words, top: before.words.top }, takenOut);
  if (view.following) followEnd(view, chatId, before, words);
  else keepPlace(view, before);
  showNewRequest(view);
  followWhenAtEnd(view);
}

/** If a followed conversation gets a request that is too high for the pane, scrolls to the request's top. */
function showNewRequest(view: PaneView): void {
  const card = view.column.querySelector<HTMLElement>(".agent-approval");
  const { requestId = "" } = card?.dataset ?? {};
  if (!card || requestId === view.shownRequest) return;
  view.shownRequest = requestId;
  const { top } = view.scroller.getBoundingClientRect();
  // A glide may still be on its way to the end.
  const topAtEnd = card.getBoundingClientRect().top - distanceToEnd(view.scroller);
  if (!view.following || topAtEnd >= top) return;
  stopGlide(view);
  dropHold(view);
  setFollowing(view, false);
  holdRowAt(view, card, top);
}

function followEnd(view: PaneView, chatId: string, before: Before, words: HTMLElement | undefined): void {
  const handedOver = view.hold?.landed;
  if (handedOver) dropHold(view);
  if (!view.hold) {
    stopShrink(view);
    // Pinning to the end hides height that was lost above the newest words. Only height lost below them would move
    // them.
    const wordsAt = words && words.getBoundingClientRect().top - view.column.getBoundingClientRect().top;
    easeChatShrink(
      view,
      wordsAt && before.words && !handedOver ? wordsAt + before.words.below : before.height,
    );
    // Measuring the shorter conversation has already pulled the view up to its end.
    moveView(view, before.scrollTop);
  }
  if (nextDraw.glideFor === chatId) {
    nextDraw.glideFor = null;
    glideChatToBottom(view, { timed: handedOver });
  }
  pinChatToBottom(view);
}

function keepPlace(view: PaneView, { anchors, scrollTop }: Before): void {
  for (const { row, top } of anchors) {
    const successor = successorOf(row, view.column);
    if (!successor) continue;
    holdRowAt(view, successor, top);
    return;
  }
  moveView(view, scrollTop);
}

/** A hidden pane has no size, and says nothing of where its reader is. */
function followWhenAtEnd(view: PaneView): void {
  const { scroller } = view;
  if (scroller.clientHeight)
    setFollowing(view, view.following || fitsView(scroller) || distanceToEnd(scroller) < 1);
}
