import assert from "node:assert/strict";
import test from "node:test";
import { type CategoryChart, chartTable, chartValue, parseChartSpec, pieSlices } from "./chart-spec.ts";

const parse = (written: unknown) => parseChartSpec(JSON.stringify(written));
const ones = (count: number) => Array(count).fill(1);

test("a chart that breaks any rule is not drawn at all", () => {
  const series = (count: number, data: unknown[] = [1]) => Array(count).fill({ data });
  const points = (count: number) => ({ data: Array(count).fill([1, 2]) });
  const cases: [object, string | undefined][] = [
    [{ labels: ones(500), data: ones(500) }, "bar"],
    [{ labels: ones(501), data: ones(501) }, undefined],
    [{ type: "Line", labels: ["a"], series: series(8, [null]) }, "line"],
    [{ labels: ["a"], series: series(9) }, undefined],
    [{ labels: ["a"], series: [], data: [1] }, undefined],
    [{ type: "histogram", labels: ["a"], data: [1] }, undefined],
    [{ labels: ["a", "b"], data: [1] }, undefined],
    [{ labels: [null], data: [1] }, undefined],
    [{ labels: ["a"], data: ["1"] }, undefined],
    [{ type: "pie", labels: ["a"], data: [-1] }, undefined],
    [{ type: "pie", labels: ["a"], series: series(2) }, undefined],
    [{ type: "scatter", series: [points(4999), { data: [{ x: 1, y: 2 }] }] }, "scatter"],
    [{ type: "scatter", series: [points(5000), points(1)] }, undefined],
    [{ type: "scatter", series: Array(4).fill(points(1)) }, undefined],
    [
      {
        type: "scatter",
        data: [
          [1, 2],
          [1, null],
        ],
      },
      undefined,
    ],
  ];
  for (const [written, type] of cases)
    assert.equal(parse(written)?.type, type, JSON.stringify(written).slice(0, 99));
});

test("a value is written with its unit", () => {
  const values = [
    chartValue(1200, "$"),
    chartValue(12.5, "%"),
    chartValue(1234.567, "ms"),
    chartValue(0.004),
    chartValue(null, "$"),
  ];
  assert.deepEqual(values, ["$1,200", "12.5%", "1,234.57 ms", "0.004", ""]);
});

test("a pie folds what has no room into one slice, and its table keeps every row", () => {
  const pie = parse({
    type: "pie",
    labels: [..."abcdefgh"],
    data: [1, 2, 3, 4, 5, 6, null, 8],
  }) as CategoryChart;
  assert.deepEqual(pieSlices(pie), {
    labels: [..."abcde", "Other"],
    values: [1, 2, 3, 4, 5, 14],
    other: true,
  });
  const { header, rows } = chartTable(pie);
  assert.deepEqual(
    [header, ...rows.slice(5)],
    [
      ["", "Value"],
      ["f", "6"],
      ["g", ""],
      ["h", "8"],
    ],
  );
});
