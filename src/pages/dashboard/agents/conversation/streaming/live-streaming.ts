/** When the words of a running turn are painted. They come far more often than is worth a paint. */

import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import type { PaneView } from "../pane-view.ts";

/** The least time between two paints of one pane's words. */
const PAINT_GAP_MS = 50;

/** How long a pane whose paint is due leaves the frames to other panes. */
const PATIENCE_MS = 50;

/** A text that is slow to draw is painted less often, so that it never takes more than this share of the time. */
const MOST_BUSY = 0.25;

/** A little more than a frame, and less than lies between two keys. */
const KEY_FRAME_MS = 20;

/** Longer than a pause between two words. */
const TYPING_MS = 1000;

const lastPaint = ownState(() => ({
  /** The frame in which streamed words were last painted, in whichever pane. */
  frame: null as CSSNumberish | null,
}));

/** The frame that shows a typed key shows no new words, which would hold the key up. They come a frame later. */
export function delayPaintForKey(view: PaneView): void {
  view.nextStreamPaint = Math.max(view.nextStreamPaint, performance.now() + KEY_FRAME_MS);
  view.typingUntil = performance.now() + TYPING_MS;
}

/** Panes that all stream take turns, a frame each. One whose words come after a pause is long overdue, and never waits. */
export function paintIsDue(view: PaneView): boolean {
  const frameIsTaken = lastPaint.frame === document.timeline.currentTime;
  return performance.now() >= view.nextStreamPaint + (frameIsTaken ? PATIENCE_MS : 0);
}

/** Paints the note being written, and asks for another paint while words still wait to be let out. */
export function paintLiveReply(view: PaneView): void {
  const note = view.liveNote;
  if (!note) return;
  view.nextStreamPaint = performance.now() + PAINT_GAP_MS;
  if (note.paint()) redraw.words(note.live.chatId);
}

export function notePaintDone(view: PaneView, started: number): void {
  view.nextStreamPaint = started + Math.max(PAINT_GAP_MS, (performance.now() - started) / MOST_BUSY);
  lastPaint.frame = document.timeline.currentTime;
}
