/** What stands under a running turn: the live thinking, the note being written, the working line. */

import { sanitizeText } from "../../../../../common/rules/answers/agent-output.ts";
import type { Turn } from "../../../../../common/rules/chats/turns.ts";
import { h, setText } from "../../../../design/elements.ts";
import { thoughtLine } from "../../model/live/live-text-rules.ts";
import type { Pane } from "../../model/panes.ts";
import { type LiveTurn, liveTail } from "../../model/work/live-turn.ts";
import { isAnswering, streamingFor } from "../../model/work/send-state.ts";
import { fold } from "../../turns/folds.ts";
import type { KeptRows } from "../../turns/kept-rows.ts";
import { viewOf } from "../pane-view.ts";
import { createLiveNote } from "./live-note.ts";
import { idleLines, paintWorking, workingLine } from "./working-line.ts";

/**
 * The chat's running turn, or nothing once its closing message has come. The working line would otherwise
 * move under that message, and disappear only when the end of the turn is told.
 */
export function liveTurnToShow(chatId: string, newest: Turn | undefined): LiveTurn | undefined {
  const live = streamingFor(chatId);
  return live && newest?.meta && newest.meta.at >= live.startedAt ? undefined : live;
}

export function liveRows(pane: Pane, live: LiveTurn | undefined, rows: KeptRows): HTMLElement[] {
  const view = viewOf(pane);
  if (!live || !liveTail(live).trim()) view.liveNote = null;
  else if (view.liveNote?.live !== live) view.liveNote = createLiveNote(pane, live);
  if (!live) return isAnswering(pane.chatId ?? "") ? [] : idleLines(pane.chatId ?? "", rows);

  const thought = live.thinking ? rows.keep("thought:live", [live], () => liveThought(live)) : undefined;
  if (thought) paintLiveThought(thought, live);
  const working = rows.keep("working", [live], workingLine);
  paintWorking(working, live);
  return [thought, view.liveNote?.node, working].filter((row) => row !== undefined);
}

export function paintLiveThought(thought: Element, live: LiveTurn): void {
  const text = sanitizeText(live.thinking, { streaming: true });
  setText(thought.querySelector(".agent-thought-line"), thoughtLine(text));
  setText(thought.querySelector(".agent-thought-body"), text);
}

function liveThought({ chatId }: LiveTurn): HTMLElement {
  const thought = fold({
    key: `${chatId}:thought:live`,
    className: "agent-msg-thinking is-live",
    summary: [h("span", { class: "agent-thought-line" })],
  });
  thought.append(h("div", { class: "agent-thought-body", id: "agentStreamingThinking" }));
  return thought;
}
