import { parseJson, textOf } from "../../../../../common/rules/loose-json.ts";
import { h } from "../../../../design/elements.ts";
import { framedBlock } from "../markdown/code-block.ts";

/** Stands for a diagram that is still arriving. It only searches the text, since it is drawn at every paint. */
export function diagramDrawingNode(partial: string): HTMLElement {
  const [head = ""] = partial.split(/"(?:nodes|tables)"\s*:/, 1);
  const title = textOf(parseJson(/"title"\s*:\s*("(?:[^"\\]|\\.){0,200}")/.exec(head)?.[1] ?? ""));
  const count = partial.match(/"id"\s*:/g)?.length ?? 0;
  const unit = /"tables"\s*:/.test(partial) ? "table" : "step";
  const status = count ? `Drawing… ${count} ${unit}${count === 1 ? "" : "s"}` : "Drawing…";
  const sketch = h("div", { class: "agent-diagram-sketch" }, h("div", {}, h("i"), h("i"), h("i"), h("i")));
  const card = framedBlock(title || "Diagram", [h("small", {}, status)], sketch);
  card.classList.add("agent-drawing");
  card.ariaBusy = "true";
  return card;
}
