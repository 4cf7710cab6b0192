import { h } from "../../../design/elements.ts";
import type { PaneView } from "./pane-view.ts";

/** Widths in percent of the column: a question, then the lines of its answer. */
const SHAPES = [
  [46, 100, 94, 61],
  [33, 97, 72],
];

/** Two turns in outline, while a chat is read for the first time. */
export function showChatSkeleton({ column, empty }: PaneView): void {
  empty.hidden = true;
  if (column.querySelector(".agent-chat-skeleton")) return;
  const bars = SHAPES.flatMap((widths) =>
    widths.map((width, line) =>
      h("div", { class: line ? "t-skeleton" : "t-skeleton is-bubble", style: `width: ${width}%` }),
    ),
  );
  column.replaceChildren(h("div", { class: "agent-chat-skeleton", "aria-hidden": "true" }, ...bars));
}
