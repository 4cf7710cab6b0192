import { type ChoiceOption, parseChoices } from "../../../../../common/rules/answers/agent-choices.ts";
import { h, type Props } from "../../../../design/elements.ts";

/** The replies an agent offers, as a numbered list. A conversation turns them into buttons (`replies/`). */
export function choicesNode(data: string): HTMLElement | null {
  const rows = parseChoices(data)?.map((option, index) => choiceRow("li", option, index));
  return rows ? h("div", { class: "agent-choices", "data-source": data }, h("ol", {}, ...rows)) : null;
}

export function choiceRow(
  tag: "li" | "button",
  option: ChoiceOption,
  index: number,
  props: Props = {},
): HTMLElement {
  const { title, detail, recommended } = option;
  return h(
    tag,
    { class: "agent-choice", ...props },
    h("span", { class: "agent-choice-number", "aria-hidden": "true" }, String(index + 1)),
    h(
      "span",
      { class: "agent-choice-words" },
      h("strong", {}, title),
      recommended && h("span", { class: "t-badge t-badge--accent" }, "Recommended"),
      detail ? h("span", { class: "agent-choice-detail" }, detail) : null,
    ),
  );
}
