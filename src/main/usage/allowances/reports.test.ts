import assert from "node:assert/strict";
import { test } from "node:test";
import { museWindows, parseAgyUsage, parseClaudeUsage, parseGrokBilling } from "./reports.ts";
import { type Reading, windowLabelFromMinutes } from "./usage-window.ts";

const NOW = new Date(2026, 11, 30, 12).getTime();
const short = ({ windows, error }: Reading) => [
  ...windows.map((one) => `${one.label} ${one.usedPercent}`),
  error,
];

test("Claude's prose becomes windows, and a reset in other words is kept as written", () => {
  const result = `You are on a subscription
    Current session: 12.5% used · resets 8:20pm (Europe/Berlin)
    Current week (all models): 140% used, resets Jan 2 at 9am (Europe/Berlin)
    Current week (Opus): 3% used - resets December 30 at 12:05am
    Current week: 1% used`;
  const reading = parseClaudeUsage({ result }, NOW);
  assert.deepEqual(short(reading), ["5 hours 13", "week 100", "week · Opus 3", "week 1", ""]);
  assert.deepEqual(
    reading.windows.map(({ resetsAt, resetText }) => [resetsAt, resetText]),
    [
      [0, "8:20pm"],
      [new Date(2027, 0, 2, 9).getTime(), "Jan 2 at 9am"],
      [new Date(2026, 11, 30, 0, 5).getTime(), "December 30 at 12:05am"],
      [0, ""],
    ],
  );
  assert.match(parseClaudeUsage({ result: {} }, NOW).error, /in a shape Tamsel could not read/);
  assert.match(parseClaudeUsage({ result: "Total cost: $0" }, NOW).error, /no usage windows/);
});

test("agy's groups keep their order, the short window first, and the mixed group names its models", () => {
  const buckets = [
    { window: "weekly", remaining_fraction: 1 },
    { window: "Daily" },
    { window: "5h", remaining_fraction: 0.25 },
  ];
  const groups = [
    { name: "Gemini Models", buckets },
    {
      name: "Claude and GPT",
      description: "Models: Claude Opus, Sonnet, GPT-OSS.",
      buckets: buckets.slice(0, 1),
    },
  ];
  const reading = parseAgyUsage({ command: { data: { groups } } });
  assert.deepEqual(short(reading), [
    "5 hours · Gemini 75",
    "week · Gemini 0",
    "daily · Gemini 0",
    "week · Other models 0",
    "",
  ]);
  assert.equal(reading.windows[3]?.info, "Claude Opus, Sonnet and GPT-OSS share this limit");
});

test("Grok's period is named by its type or its length, and no figure is no window", () => {
  const [start, end] = ["2026-12-25T00:00:00Z", "2027-01-01T00:00:00Z"];
  for (const [currentPeriod, label] of [
    [{ type: "USAGE_PERIOD_TYPE_MONTHLY" }, "month"],
    [{ type: "ODD", start, end }, "week"],
    [{}, "period"],
  ] as const) {
    assert.deepEqual(short(parseGrokBilling({ config: { currentPeriod }, creditUsagePercent: 0 })), [
      `${label} 0`,
      "",
    ]);
  }
  assert.deepEqual(parseGrokBilling({ subscriptionTier: "Heavy", config: { billingPeriodEnd: end } }), {
    windows: [],
    error: "Grok reports no usage figure for this plan.",
    plan: "Heavy",
    resetsAt: Date.parse(end),
  });
});

test("Muse shows only windows that have not reset, and says when its report is old", () => {
  const saved = {
    window: { usedPercent: 80, resetsAtMs: NOW + 1000, windowDurationMins: 120 },
    weekly: { usedPercent: 9, resetsAtMs: NOW + 3_600_000 },
    observedAtMs: NOW,
  };
  assert.deepEqual(short(museWindows(saved, NOW)), ["2 h 80", "week 9", ""]);
  assert.deepEqual(short(museWindows(saved, NOW + 1_200_000)), [
    "week 9",
    "Muse reports its usage only while it answers.",
  ]);
  assert.match(museWindows(saved, NOW + 3_600_000).error, /have reset/);
  assert.deepEqual([300, 10_080, 43_800, 2880, 90, 0].map(windowLabelFromMinutes), [
    "5 hours",
    "week",
    "month",
    "2 days",
    "90 min",
    "",
  ]);
});
