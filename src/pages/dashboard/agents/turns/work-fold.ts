import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { h } from "../../../design/elements.ts";
import { fold } from "./folds.ts";
import { KeptRows } from "./kept-rows.ts";
import type { TurnDrawing } from "./message-row.ts";
import { timelineRows } from "./timeline.ts";

/** A finished turn's work as one line, which opens on the timeline that was watched while it ran. */
export function workFold(
  work: ChatMessage[],
  drawing: Pick<TurnDrawing, "chat" | "plan">,
  look: { key: string; openAtFirst: boolean },
): HTMLElement {
  const tools = work.filter(({ kind }) => kind === "tool").length;
  const refused = work.filter((row) => row.kind === "tool" && row.refused).length;
  const counts = [tools && `${tools} ${tools === 1 ? "tool" : "tools"}`, refused && `${refused} not allowed`];
  return fold({
    ...look,
    className: "agent-turn-work",
    summary: [["Activity", ...counts].filter(Boolean).join(" · ")],
    body: () =>
      h("div", { class: "agent-fold-body" }, ...timelineRows(work, { ...drawing, rows: new KeptRows() })),
  });
}
