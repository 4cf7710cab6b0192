import { chatBodyOf } from "../../model/chats/selection.ts";
import type { Pane } from "../../model/panes.ts";
import type { PanePart } from "../../model/view-part.ts";
import { viewOf } from "../pane-view.ts";
import { StickyQuestion } from "./sticky-question.ts";
import { TurnRail } from "./turn-rail.ts";

const updates = new WeakMap<Pane, () => void>();

/** The ways through a long chat: the rail of turns, and the question that stays at the top. */
export const landmarks: PanePart = {
  bind,
  follows: ["whole", "changed"],
  draw: (pane) => updates.get(pane)?.(),
};

function bind(pane: Pane): void {
  const view = viewOf(pane);
  const stage = pane.part("agentChatStage");
  const beginning = {
    isLoaded: () => !chatBodyOf(pane.chatId)?.historyBefore,
    show: async () => (await import("../show-turn.ts")).showBeginning(pane),
  };
  const parts = [new StickyQuestion(view, stage), new TurnRail(view, stage, beginning)];
  const update = () => {
    for (const part of parts) part.update();
  };
  updates.set(pane, update);
  // Each of these comes at most once in a frame.
  view.scroller.addEventListener("scroll", update, { passive: true });
  const sizes = new ResizeObserver(update);
  sizes.observe(view.scroller);
  sizes.observe(view.column);
  pane.closed.addEventListener("abort", () => sizes.disconnect());
}
