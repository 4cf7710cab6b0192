import { diagramId, parseDiagramSpec } from "../../../../../common/rules/diagrams/diagram-spec.ts";
import { renderDiagram } from "../../../../../common/rules/diagrams/render-diagram.ts";
import { h } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { parseElement } from "../../../../design/markup-text.ts";
import { ownState } from "../../model/own-state.ts";
import { drawingCard } from "./card.ts";
import { diagramCopyButton } from "./diagram-picture.ts";
import { openDiagramViewer } from "./diagram-viewer.ts";

const KEPT_DIAGRAMS = 40;

interface LaidOut {
  title: string;
  id: string;
  markup: string;
}

const diagrams = ownState(() => ({ bySource: new Map<string, LaidOut>(), copies: 0 }));

export function diagramBlockNode(source: string): HTMLElement | null {
  const diagram = diagrams.bySource.get(source) ?? layOut(source);
  if (!diagram) return null;
  const drawing = copyOf(diagram);
  const openButton = iconButton("expand", "Open diagram");
  const open = () => {
    // The viewer gives the focus back to where it was.
    openButton.focus({ preventScroll: true });
    openDiagramViewer(diagram.title, copyOf(diagram));
  };
  openButton.addEventListener("click", open);
  const chip = h(
    "span",
    { class: "agent-diagram-open", "aria-hidden": "true" },
    iconElement("expand", 12),
    "Open",
  );
  const area = h("div", { class: "agent-diagram", click: open }, drawing, chip);
  return drawingCard(source, diagram.title, [openButton, diagramCopyButton(drawing)], area);
}

function layOut(source: string): LaidOut | null {
  const spec = parseDiagramSpec(source);
  if (!spec) return null;
  const { bySource } = diagrams;
  const id = diagramId(source);
  const diagram = { id, title: spec.title || "Diagram", markup: renderDiagram(spec, id) };
  bySource.set(source, diagram);
  if (bySource.size > KEPT_DIAGRAMS) bySource.delete(bySource.keys().next().value!);
  return diagram;
}

/** With ids of its own: a drawing that borrowed the arrowheads of a hidden twin would have none. */
function copyOf({ id, markup }: LaidOut): SVGSVGElement {
  return parseElement(markup.replaceAll(`${id}-`, `${id}c${diagrams.copies++}-`));
}
