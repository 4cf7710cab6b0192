/** The changes of a running turn that need no draw of the chat. */

import type { Pane } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import { liveTail } from "../../model/work/live-turn.ts";
import { streamingFor } from "../../model/work/send-state.ts";
import { renderChat } from "../chat-drawing.ts";
import { viewOf } from "../pane-view.ts";
import { noticeScroll } from "../scrolling/scroll-follow.ts";
import { pinChatToBottom } from "../scrolling/scroll-position.ts";
import { paintLiveThought } from "./chat-bottom.ts";
import { paintLiveReview } from "./live-review.ts";
import { notePaintDone, paintIsDue, paintLiveReply } from "./live-streaming.ts";
import { paintIdleLines, paintWorking } from "./working-line.ts";

/** Words that come after a pause are painted at once; those that keep coming wait for their turn. */
export function paintStreaming(pane: Pane): void {
  const view = viewOf(pane);
  const live = streamingFor(pane.chatId ?? "");
  if (!live) return;
  const thought = view.edgeRows?.get("thought:live");
  if ((!view.liveNote && liveTail(live).trim()) || (!thought && live.thinking)) {
    renderChat(pane, { live: true });
    return;
  }
  if (!paintIsDue(view)) {
    redraw.words(live.chatId);
    return;
  }
  noticeScroll(pane);
  const started = performance.now();
  if (thought) paintLiveThought(thought, live);
  paintLiveReply(view);
  // Reading the height lays the new words out, which is most of what they cost.
  if (view.scroller.scrollHeight !== view.scrollHeight && view.following) pinChatToBottom(view);
  notePaintDone(view, started);
}

export function paintWorkingLine(pane: Pane): void {
  const live = streamingFor(pane.chatId ?? "");
  const rows = viewOf(pane).edgeRows;
  const line = rows?.get("working");
  paintLiveReview(pane.chatId ?? "", rows);
  if (live && line) paintWorking(line, live);
  else if (rows) paintIdleLines(pane.chatId ?? "", rows);
}
