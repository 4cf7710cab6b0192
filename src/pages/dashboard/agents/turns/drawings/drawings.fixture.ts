export function fenced(word: string, data: unknown): string {
  return `\`\`\`${word}\n${JSON.stringify(data)}\n\`\`\``;
}

const labels = ["Q1", "Q2", "Q3", "Q4"];
const series = [
  { name: "Web", data: [1200, 1500, 1100, 1900] },
  { name: "Shop", data: [800, null, 950, 1200] },
];
const BUNDLES = [
  "node_modules/@vendor/a-very-long-package-name/index.js",
  "editor",
  "terminal",
  "charts",
  "icons",
  "fonts",
  "zip",
  "rest",
];

export const SAMPLE_CHARTS: object[] = [
  { title: "Revenue", labels, series, unit: "$", xLabel: "Quarter", yLabel: "Sales" },
  {
    title: "Bundle",
    horizontal: true,
    labels: BUNDLES,
    data: [410, 320, 280, 190, 90, 60, 30, 12],
    unit: "KB",
  },
  { title: "Trend", type: "line", labels, series },
  {
    title: "Stacked",
    type: "area",
    stacked: true,
    labels,
    series: [series[0], { name: "App", data: [300, 500, 900, 700] }],
  },
  { title: "Shares", type: "pie", labels: BUNDLES, data: [30, 22, 16, 12, 8, 6, 4, 2], unit: "%" },
  { title: "Ring", type: "doughnut", labels, data: [4, 3, 2, 1] },
  {
    title: "Latency",
    type: "scatter",
    xLabel: "Rows",
    yLabel: "Time",
    unit: "ms",
    data: [
      [10, 12],
      [200, 31],
      [450, 48],
      [900, 120],
    ],
  },
  {
    title: "Days",
    stacked: true,
    labels: Array.from({ length: 60 }, (_, day) => `March ${day + 1}`),
    series: [1, 2, 3, 4, 5, 6, 7, 8].map((n) => ({
      name: `Team ${n}`,
      data: Array.from({ length: 60 }, (_, day) => 1 + ((day * n) % 5)),
    })),
  },
];
