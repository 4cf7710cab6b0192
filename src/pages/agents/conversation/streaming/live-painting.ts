/** The changes of a running turn that need no draw of the chat, for the pane being drawn. */

import { element } from "../../model/frame.ts";
import { liveTail } from "../../model/live/live-turn.ts";
import { running } from "../../model/live/running.ts";
import { pane } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { renderChat } from "../chat-drawing.ts";
import { noticeScroll } from "../scrolling/scroll-follow.ts";
import { pinChatToBottom } from "../scrolling/scroll-position.ts";
import { paintLiveThought } from "./chat-bottom.ts";
import { notePaintDone, paintIsDue, paintLiveReply } from "./live-streaming.ts";
import { paintWorking } from "./working-line.ts";

/** Words that come after a pause are painted at once; those that keep coming wait for their turn. */
export function paintStreaming(): void {
  const owner = pane();
  const { view } = owner;
  const live = running.streamingByChat.get(state.activeChatId ?? "");
  if (!live) return;
  const thought = view.edgeRows?.get("thought:live");
  if ((!view.liveNote && liveTail(live).trim()) || (!thought && live.thinking)) {
    renderChat({ live: true });
    return;
  }
  if (!paintIsDue(view)) {
    redraw.words(live.chatId);
    return;
  }
  noticeScroll(owner);
  const started = performance.now();
  if (thought) paintLiveThought(thought, live);
  paintLiveReply(view);
  // Reading the height lays the new words out, which is most of what they cost.
  if (view.scroller.scrollHeight !== view.scrollHeight && view.following) pinChatToBottom(view);
  notePaintDone(view, started);
}

export function paintWorkingLine(): void {
  const live = running.streamingByChat.get(state.activeChatId ?? "");
  const line = element("agentWorkingLine");
  if (live && line) paintWorking(line, live);
}
