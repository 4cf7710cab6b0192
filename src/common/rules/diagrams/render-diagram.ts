import {
  type DiagramSpec,
  describe,
  type EntityDiagramSpec,
  type FlowDiagramSpec,
  LINK_ENDS,
  type StepKind,
} from "./diagram-spec.ts";
import { Diagram, type NodeLook, PALETTE } from "./kit.ts";
import {
  type Label,
  type Layout,
  layoutFlow,
  midpoint,
  separateLabels,
  spreadLineEnds,
  TABLE_SPACING,
} from "./layout.ts";
import { LABEL_SIZE, type Point, sizeNode, tableSize } from "./sizes.ts";

const STEP_LOOKS: Record<StepKind, NodeLook> = {
  step: { tone: "plain", color: "navy" },
  start: { tone: "solid", color: "navy" },
  question: { tone: "tint", color: "amber", shape: "pill" },
  good: { tone: "tint", color: "green" },
  bad: { tone: "tint", color: "red" },
};

/** The finished SVG markup. `id` is of letters and digits only. */
export function renderDiagram(spec: DiagramSpec, id: string): string {
  const drawing = new Diagram(id, spec.title || "Diagram", describe(spec));
  if ("tables" in spec) drawEntities(drawing, spec);
  else drawFlow(drawing, spec);
  return drawing.svg();
}

export function layoutDiagram(spec: DiagramSpec): Layout {
  const { direction } = spec;
  if ("nodes" in spec) {
    const graph = { ...spec, nodes: spec.nodes.map((step) => ({ id: step.id, ...sizeNode(step) })) };
    const layout = layoutFlow(graph);
    separateLabels(layout, graph);
    return layout;
  }
  const graph = {
    direction,
    nodes: spec.tables.map((table) => ({ id: table.id, ...tableSize(table) })),
    edges: spec.links,
  };
  const layout = layoutFlow(graph, TABLE_SPACING);
  spreadLineEnds(layout, graph);
  for (const route of layout.routes) if (!route.loop) route.label &&= overLastStretch(route.points);
  separateLabels(layout, graph);
  return layout;
}

function drawFlow(drawing: Diagram, spec: FlowDiagramSpec): void {
  const { boxes, routes } = layoutDiagram(spec);
  for (const [index, step] of spec.nodes.entries()) drawing.node(boxes[index]!, step, STEP_LOOKS[step.kind]);
  for (const { edge, points, label } of routes) {
    const arrow = spec.edges[edge]!;
    const { kind } = spec.nodes.find(({ id }) => id === arrow.to)!;
    const color = kind === "good" || kind === "bad" ? STEP_LOOKS[kind].color : undefined;
    drawing.line(points, { color, dashed: arrow.dashed });
    if (label) drawing.label(label.at, arrow.label, { anchor: label.anchor, color });
  }
}

function drawEntities(drawing: Diagram, spec: EntityDiagramSpec): void {
  const { boxes, routes } = layoutDiagram(spec);
  for (const [index, table] of spec.tables.entries()) drawing.table(boxes[index]!, table);
  for (const { edge, points, label } of routes) {
    const link = spec.links[edge]!;
    drawing.line(points, { ends: LINK_ENDS[link.ends], dashed: link.dashed });
    if (label) drawing.label(label.at, link.label, label);
  }
  if (routes.length) drawLegend(drawing);
}

function drawLegend(drawing: Diagram): void {
  const [left, , , bottom] = drawing.box!;
  for (const [index, end] of (["one", "many"] as const).entries()) {
    const [x, y] = [left + 110 * index, bottom + 34];
    drawing.line(
      [
        [x, y],
        [x + 40, y],
      ],
      { ends: [null, end] },
    );
    drawing.text([x + 50, y + 4], end, { size: LABEL_SIZE, color: PALETTE.body });
  }
}

function overLastStretch(points: Point[]): Label {
  const [from, to] = [points.at(-2)!, points.at(-1)!];
  const [x, y] = midpoint(from, to);
  return Math.abs(from[1] - to[1]) <= 0.5
    ? { at: [x, y - 10], anchor: "middle" }
    : { at: [x + 8, y + 4], anchor: "start" };
}
