import {
  type ChartSpec,
  chartTable,
  parseChartSpec,
} from "../../../../../common/rules/answers/chart-spec.ts";
import { describe } from "../../../../design/elements.ts";
import { iconButton, onPress } from "../../../../design/icon-button.ts";
import { copyButton } from "../copy-button.ts";
import { announceToggle } from "../folds.ts";
import { codeBlockNode } from "../markdown/code-block.ts";
import { tableNode } from "../markdown/tables.ts";
import { copyImageButton, drawingCard } from "./card.ts";
import { chartPlot } from "./chart-plot.ts";

export function chartBlockNode(source: string): HTMLElement | null {
  const spec = parseChartSpec(source);
  if (!spec) return null;
  const plot = chartPlot({
    source,
    spec,
    showNumbers: () => show(true),
    failed: () => card.replaceWith(codeBlockNode(source, "chart")),
  });
  plot.style.height = `${plotHeight(spec)}px`;
  const toggle = iconButton("table", "");
  const buttons = [
    toggle,
    copyImageButton("chart", () => plot.png()),
    copyButton("Copy chart data", () => source),
  ];
  const card = drawingCard(source, spec.title || "Chart", buttons, plot);
  let table: HTMLElement | undefined;

  const show = (numbers: boolean) => {
    if (numbers) table ??= card.appendChild(tableNode(chartTable(spec)));
    table?.toggleAttribute("hidden", !numbers);
    plot.hidden = numbers;
    toggle.ariaPressed = String(numbers);
    describe(toggle, numbers ? "Show the chart" : "Show the numbers as a table");
  };
  show(false);
  onPress(toggle, () => {
    show(!plot.hidden);
    announceToggle(card);
  });
  return card;
}

function plotHeight({ horizontal, labels, series }: ChartSpec): number {
  return horizontal ? Math.min(520, Math.max(180, labels.length * series.length * 22 + 60)) : 240;
}
