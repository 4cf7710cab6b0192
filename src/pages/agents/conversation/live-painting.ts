/** The changes of a running turn that need no draw of the chat, for the pane being drawn. */
import { redraw } from "../redraw.ts";
import { element } from "../shell/frame.ts";
import { liveTail } from "../shell/live-turn.ts";
import { pane } from "../shell/panes.ts";
import { state } from "../shell/state.ts";
import { paintLiveThought } from "./chat-bottom.ts";
import { renderChat } from "./chat-drawing.ts";
import { notePaintDone, paintIsDue, paintLiveReply } from "./live-streaming.ts";
import { noticeScroll } from "./scroll-follow.ts";
import { pinChatToBottom } from "./scroll-position.ts";
import { paintWorking } from "./working-line.ts";

/** Words that come after a pause are painted at once; those that keep coming wait for their turn. */
export function paintStreaming(): void {
  const owner = pane();
  const { view } = owner;
  const live = state.streamingByChat.get(state.activeChatId ?? "");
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
  const live = state.streamingByChat.get(state.activeChatId ?? "");
  const line = element("agentWorkingLine");
  if (live && line) paintWorking(line, live);
}
