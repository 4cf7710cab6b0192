/** The questions that were answered beside a turn, while its agent went on working. */
import type { SideAnswer } from "../../../../common/contract/records/chat.ts";
import type { Turn } from "../../../../common/rules/chats/turns.ts";
import { h } from "../../../design/elements.ts";
import type { KeptRows } from "../turns/kept-rows.ts";
import { renderMarkdown } from "../turns/markdown/blocks.ts";

const SIDE_TIP =
  "A separate quick run read this conversation and answered. It cannot change files, and the agent was not interrupted.";

export function sideAnswerRows(
  answers: SideAnswer[],
  turn: Turn | undefined,
  cwd: string,
  rows: KeptRows,
): HTMLElement[] {
  if (!turn || answers.length === 0) return [];
  const ids = [turn.user, ...turn.items].flatMap((message) => (message?.role === "user" ? message.id : []));
  return answers
    .filter(({ turnId }) => ids.includes(turnId))
    .map((entry) =>
      rows.keep(`side:${entry.id}`, [entry.question, entry.answer], () => sideAnswerNode(entry, cwd)),
    );
}

function sideAnswerNode({ question, answer, model }: SideAnswer, cwd: string): HTMLElement {
  return h(
    "div",
    { class: "agent-side" },
    h(
      "div",
      { class: "agent-msg-user" },
      h("div", { class: "agent-question is-open", dir: "auto" }, question),
    ),
    h("div", { class: "agent-msg-text" }, renderMarkdown(answer, cwd)),
    h(
      "div",
      { class: "agent-side__meta", "data-tip": SIDE_TIP },
      `Answered while the agent worked${model && `  ·  ${model}`}`,
    ),
  );
}
