/** What the chart library is told to draw. */
import type { ChartConfiguration, TooltipItem } from "chart.js";
import {
  acrossText,
  type CategoryChart,
  type ChartSpec,
  chartValue,
  isOverYears,
  isRound,
  pieSlices,
} from "../../../../../common/rules/answers/chart-spec.ts";
import { shortened } from "../../../../../common/rules/chats/answer-lines.ts";

/** Neighbours differ in lightness as well as in hue, so that they stay apart without colour vision. */
const CHART_THEMES = {
  dark: {
    series: ["#4C97F0", "#F0883E", "#2FB8A0", "#E9C547", "#D86BA4", "#8FD16A", "#9585EE", "#F08F8A"],
    other: "#80838C",
    ink: "#F2F2F4",
    muted: "#A9ACB5",
    grid: "#FFFFFF14",
    axis: "#FFFFFF38",
    tipBg: "#26272C",
    tipBorder: "#45474F",
  },
  light: {
    series: ["#2A72D0", "#E2701D", "#12907C", "#D3A00C", "#B8407F", "#6BAE3E", "#5F4BC4", "#E26D66"],
    other: "#979AA3",
    ink: "#1B1C20",
    muted: "#5B5E68",
    grid: "#00000014",
    axis: "#00000038",
    tipBg: "#FFFFFF",
    tipBorder: "#D3D4D9",
  },
};

const MOST_DOTS = 40;

/** The library cuts a longer name off at the edge of the canvas. The tooltip and the table have it whole. */
const NAME_CHARS = 22;

/** `surface` is the colour of the card. */
export type ChartColors = (typeof CHART_THEMES)["dark"] & { surface: string };

export function chartColors(card: Element): ChartColors {
  const name = document.documentElement.dataset.agentTheme === "light" ? "light" : "dark";
  return { ...CHART_THEMES[name], surface: getComputedStyle(card).backgroundColor };
}

export function chartConfig(spec: ChartSpec, colors: ChartColors): ChartConfiguration {
  const round = isRound(spec);
  const options = {
    // The library would watch the whole page for changes, once for each chart. The plot tells it its size.
    responsive: false,
    maintainAspectRatio: false,
    animation: false,
    plugins: { tooltip: tooltip(spec, colors), legend: legend(spec, colors) },
    ...(round
      ? { cutout: spec.type === "doughnut" ? "62%" : 0, layout: { padding: 4 } }
      : {
          indexAxis: spec.horizontal ? "y" : "x",
          scales: scales(spec, colors),
          layout: { padding: { top: 4, right: 8 } },
          interaction: {
            mode: spec.type === "scatter" ? "nearest" : "index",
            intersect: false,
            ...(spec.horizontal && { axis: "y" }),
          },
        }),
  };
  const data =
    round && spec.type !== "scatter"
      ? slices(spec, colors)
      : { labels: [...spec.labels], datasets: spec.series.map((_, index) => dataset(spec, index, colors)) };
  return { type: spec.type === "area" ? "line" : spec.type, data, options } as ChartConfiguration;
}

function slices(spec: CategoryChart, colors: ChartColors) {
  const { labels, values, other } = pieSlices(spec);
  const fills = colors.series.slice(0, labels.length);
  const backgroundColor = other ? fills.with(-1, colors.other) : fills;
  return {
    labels: labels.map((label) => shortened(label, NAME_CHARS)),
    datasets: [
      {
        data: [...values],
        backgroundColor,
        borderColor: colors.surface,
        hoverBorderColor: colors.surface,
        borderWidth: 2,
      },
    ],
  };
}

function dataset({ type, series, stacked }: ChartSpec, index: number, colors: ChartColors) {
  const color = colors.series[index]!;
  const { name, data } = series[index]!;
  const common = {
    label: name || (series.length > 1 ? `Series ${index + 1}` : ""),
    data: [...data],
    backgroundColor: color,
  };
  if (type === "bar") {
    const barPercentage = series.length > 1 ? 0.94 : 0.9;
    return {
      ...common,
      borderRadius: 4,
      borderSkipped: "start",
      maxBarThickness: 36,
      categoryPercentage: 0.8,
      barPercentage,
    };
  }
  const dots = { pointBackgroundColor: color, pointBorderColor: colors.surface };
  if (type === "scatter")
    return { ...common, ...dots, pointBorderWidth: 2, pointRadius: 4, pointHoverRadius: 6 };
  return {
    ...common,
    ...dots,
    ...(type === "area" && { backgroundColor: `${color}33`, fill: stacked && index ? "-1" : "origin" }),
    borderColor: color,
    borderWidth: 2,
    pointBorderWidth: 1,
    pointRadius: data.length > MOST_DOTS ? 0 : 3,
    pointHoverRadius: 5,
    pointHitRadius: 10,
    tension: 0.25,
    spanGaps: false,
  };
}

function scales(spec: ChartSpec, colors: ChartColors) {
  const { type, labels, stacked, horizontal, unit, xLabel, yLabel } = spec;
  const ticks = { color: colors.muted, padding: 6, maxRotation: 0, autoSkipPadding: horizontal ? 3 : 10 };
  const title = (text: string) => ({ display: text !== "", text, color: colors.muted });
  const grid = { color: colors.grid, drawTicks: false };
  const values = {
    stacked,
    grid,
    beginAtZero: type !== "scatter",
    border: { display: false },
    ticks: { ...ticks, callback: (value: number) => chartValue(value, unit) },
  };
  const categories = {
    stacked,
    grid: { display: false, drawTicks: false },
    border: { color: colors.axis },
    ticks: { ...ticks, callback: (index: number) => shortened(labels[index] ?? "", NAME_CHARS) },
  };
  const years = type === "scatter" && isOverYears(spec) && { precision: 0, format: { useGrouping: false } };
  const across =
    type === "scatter"
      ? { type: "linear", grid, ticks: { ...ticks, ...years }, border: { color: colors.axis } }
      : categories;
  const [x, y] = horizontal ? [values, categories] : [across, values];
  return { x: { ...x, title: title(xLabel) }, y: { ...y, title: title(yLabel) } };
}

function legend(spec: ChartSpec, { muted }: ChartColors) {
  return {
    display: isRound(spec) || spec.series.length > 1,
    position: isRound(spec) ? "right" : "bottom",
    labels: {
      color: muted,
      boxWidth: 8,
      boxHeight: 8,
      padding: 12,
      usePointStyle: true,
      pointStyle: "rectRounded",
    },
  };
}

function tooltip(spec: ChartSpec, { tipBg, tipBorder, ink }: ChartColors) {
  return {
    backgroundColor: tipBg,
    borderColor: tipBorder,
    borderWidth: 1,
    titleColor: ink,
    bodyColor: ink,
    titleFont: { weight: 600 },
    padding: 8,
    cornerRadius: 6,
    boxPadding: 4,
    callbacks: {
      ...(isRound(spec) && { title: () => "" }),
      label: (item: TooltipItem<"line">) => tooltipLine(spec, item).filter(Boolean).join(": "),
    },
  };
}

function tooltipLine(
  spec: ChartSpec,
  { datasetIndex, dataIndex }: TooltipItem<"line">,
): (string | undefined)[] {
  const { name } = spec.series[datasetIndex]!;
  if (spec.type === "scatter") {
    const { x, y } = spec.series[datasetIndex]!.data[dataIndex]!;
    return [name, `${acrossText(spec)(x)}, ${chartValue(y, spec.unit)}`];
  }
  if (!isRound(spec)) return [name, chartValue(spec.series[datasetIndex]!.data[dataIndex], spec.unit)];
  const { labels, values } = pieSlices(spec);
  return [labels[dataIndex], chartValue(values[dataIndex], spec.unit)];
}
