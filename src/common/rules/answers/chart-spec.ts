/** What a "chart" fence may hold. No series is dropped and no value guessed: that would be a false picture. */
import { fieldsOf, parseJson } from "../loose-json.ts";
import type { PipeTable } from "./table-cells.ts";

const CHART_TYPES = ["bar", "line", "area", "pie", "doughnut", "scatter"] as const;
const CHART_MAX_LABELS = 500;
const CHART_MAX_SERIES = 8;
const CHART_MAX_SCATTER_SERIES = 3;
const CHART_MAX_POINTS = 5000;
const CHART_MAX_SLICES = 6;
const LEADING_UNITS = ["$", "€", "£", "₹", "¥"];

interface Series<Entry> {
  name: string;
  data: Entry[];
}

interface Chart {
  title: string;
  labels: string[];
  stacked: boolean;
  horizontal: boolean;
  unit: string;
  xLabel: string;
  yLabel: string;
}

export interface CategoryChart extends Chart {
  type: Exclude<(typeof CHART_TYPES)[number], "scatter">;
  /** Null is a gap. */
  series: Series<number | null>[];
}

export interface ScatterChart extends Chart {
  type: "scatter";
  series: Series<{ x: number; y: number }>[];
}

export type ChartSpec = CategoryChart | ScatterChart;

export function parseChartSpec(source: string): ChartSpec | null {
  const written = fieldsOf(parseJson(source));
  const word = written.type || "bar";
  const type = CHART_TYPES.find((known) => typeof word === "string" && known === word.toLowerCase());
  const listed: unknown[] = Array.isArray(written.series) ? written.series : [{ data: written.data }];
  if (!type || !listed.length || listed.length > CHART_MAX_SERIES) return null;
  const series = listed.map(fieldsOf).map(({ name, data }) => ({
    name: cut(name, 60),
    data: (Array.isArray(data) ? data : []) as unknown[],
  }));
  const sizes = series.map(({ data }) => data.length);
  if (sizes.includes(0) || sizes.reduce((sum, size) => sum + size) > CHART_MAX_POINTS) return null;

  const chart: Chart = {
    title: cut(written.title, 120),
    labels: [],
    stacked: written.stacked === true && ["bar", "line", "area"].includes(type),
    horizontal: written.horizontal === true && type === "bar",
    unit: cut(written.unit, 12),
    xLabel: cut(written.xLabel, 60),
    yLabel: cut(written.yLabel, 60),
  };
  return type === "scatter"
    ? readScatter(chart, series)
    : readCategories({ ...chart, type }, written.labels, series);
}

export function isRound({ type }: Pick<ChartSpec, "type">): boolean {
  return type === "pie" || type === "doughnut";
}

export function chartValue(value: number | null | undefined, unit = ""): string {
  if (value === null || value === undefined) return "";
  // Two decimals would show every value of a chart of small numbers as 0.
  const digits =
    value && Math.abs(value) < 0.01 ? { maximumSignificantDigits: 2 } : { maximumFractionDigits: 2 };
  const number = value.toLocaleString("en-US", digits);
  if (LEADING_UNITS.includes(unit)) return unit + number;
  return unit && unit !== "%" ? `${number} ${unit}` : number + unit;
}

/** Whole numbers that can all be years are taken for years. */
export function isOverYears({ series }: ScatterChart): boolean {
  return series.every(({ data }) => data.every(({ x }) => Number.isInteger(x) && x >= 1500 && x <= 2200));
}

/** How the chart writes a point's x value. A year gets no comma. */
export function acrossText(chart: ScatterChart): (x: number) => string {
  return isOverYears(chart) ? String : (x) => chartValue(x);
}

/** `other` says that the last slice stands for all that had no room. */
export function pieSlices({ labels, series }: CategoryChart) {
  const values = series[0]!.data;
  if (labels.length <= CHART_MAX_SLICES) return { labels, values, other: false };
  const kept = CHART_MAX_SLICES - 1;
  const rest = values.slice(kept).reduce<number>((sum, value) => sum + (value ?? 0), 0);
  return {
    labels: [...labels.slice(0, kept), "Other"],
    values: [...values.slice(0, kept), rest],
    other: true,
  };
}

export function chartTable(spec: ChartSpec): PipeTable {
  const { unit, xLabel, yLabel } = spec;
  const table = (header: string[], rows: string[][]): PipeTable => ({
    header,
    aligns: header.map((_, column) => (column ? "right" : "")),
    rows,
  });
  if (spec.type === "scatter") {
    const across = acrossText(spec);
    const rows = spec.series.flatMap(({ name, data }) =>
      data.map(({ x, y }) => [name, across(x), chartValue(y, unit)]),
    );
    return table(["Series", xLabel || "x", yLabel || "y"], rows);
  }
  const names = spec.series.map(
    ({ name }, index) => name || (spec.series.length > 1 ? `Series ${index + 1}` : "Value"),
  );
  const rows = spec.labels.map((label, row) => [
    label,
    ...spec.series.map(({ data }) => chartValue(data[row], unit)),
  ]);
  return table([xLabel, ...names], rows);
}

function readScatter(chart: Chart, written: Series<unknown>[]): ScatterChart | null {
  const pointOf = (point: unknown) => {
    const { x, y } = Array.isArray(point) ? { x: point[0], y: point[1] } : fieldsOf(point);
    return isNumber(x) && isNumber(y) ? [{ x, y }] : [];
  };
  const series = written.map(({ name, data }) => ({ name, data: data.flatMap(pointOf) }));
  const isWhole = series.every(({ data }, index) => data.length === written[index]!.data.length);
  return isWhole && series.length <= CHART_MAX_SCATTER_SERIES ? { ...chart, type: "scatter", series } : null;
}

function readCategories(
  chart: Omit<CategoryChart, "series">,
  labels: unknown,
  series: Series<unknown>[],
): CategoryChart | null {
  if (!Array.isArray(labels) || labels.length > CHART_MAX_LABELS || !labels.every(isWords)) return null;
  if (isRound(chart) && series.length > 1) return null;
  const isValue = (value: unknown) => value === null || (isNumber(value) && !(isRound(chart) && value < 0));
  if (!series.every(({ data }) => data.length === labels.length && data.every(isValue))) return null;
  return {
    ...chart,
    labels: labels.map((label) => cut(label, 60)),
    series: series as CategoryChart["series"],
  };
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function isWords(value: unknown): boolean {
  return typeof value === "string" || isNumber(value);
}

function cut(value: unknown, limit: number): string {
  return isWords(value) ? String(value).slice(0, limit) : "";
}
