import { h } from "../../../../design/elements.ts";
import { parseChoices } from "../../../../rules/answers/agent-choices.ts";

/** The replies an agent offers, numbered so that the user can answer with one. */
export function choicesNode(data: string): HTMLElement | null {
  const options = parseChoices(data);
  if (!options) return null;
  const items = options.map(({ title, detail, recommended }) =>
    h(
      "li",
      {},
      h("strong", {}, title),
      `${recommended ? " (recommended)" : ""}${detail && `: ${detail}`}` || null,
    ),
  );
  return h("ol", { class: "agent-choices" }, ...items);
}
