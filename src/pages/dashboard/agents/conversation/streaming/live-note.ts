import { h } from "../../../../design/elements.ts";
import { chatBodyOf } from "../../model/chats/selection.ts";
import { revealMore } from "../../model/live/live-text-rules.ts";
import type { Pane } from "../../model/panes.ts";
import { type LiveTurn, liveTail } from "../../model/work/live-turn.ts";
import { replyRiseIn } from "../../turns/entrances.ts";
import { GrowingMarkdown } from "../../turns/markdown/growing-markdown.ts";
import { closeOpenMarks } from "../../turns/markdown/open-marks.ts";
import { offerChoices } from "../../turns/replies/reply-buttons.ts";
import { fadeNewWords, settleFades } from "../../turns/stream-fade.ts";
import type { LiveNote } from "../pane-view.ts";
import { viewOf } from "../pane-view.ts";

export function createLiveNote(pane: Pane, live: LiveTurn): LiveNote {
  const node = h("div", { class: "agent-msg-text agent-note is-newest", id: "agentStreamingText" });
  const markdown = new GrowingMarkdown(node, chatBodyOf(live.chatId)?.cwd ?? "");
  let shown = "";
  return { node, live, paint };

  function paint(): boolean {
    const note = liveTail(live).trimStart();
    live.revealed = revealMore(note, live.revealed);
    const text = note.slice(0, live.revealed);
    if (text !== shown) show(text);
    return live.revealed < note.length;
  }

  function show(text: string): void {
    const entering = !shown || !live.replyArrival;
    live.replyArrival ??= {};
    if (entering) replyRiseIn(node, live.replyArrival);
    settleFades(node);
    markdown.draw(closeOpenMarks(text));
    shown = text;
    const chat = chatBodyOf(live.chatId);
    if (chat) offerChoices([node], chat);

    // A fade repaints its pane in every frame, which holds up keys, and four of those cost the frame rate.
    const isWatched = pane.isFocused && performance.now() >= viewOf(pane).typingUntil;
    if (isWatched) fadeNewWords(node, live);
    else live.fade = { shown: node.textContent.length, parts: [] };
  }
}
