import assert from "node:assert/strict";
import test from "node:test";
import { resetTime } from "./reset-time.ts";

test("a reset is found in the words of every agent", () => {
  const now = new Date(2026, 11, 30, 12, 30).getTime();
  const cases: [words: string, at: number][] = [
    ["7:08pm", new Date(2026, 11, 30, 19, 8).getTime()],
    ["at 9:05 AM.", new Date(2026, 11, 31, 9, 5).getTime()],
    ["12am", new Date(2026, 11, 31).getTime()],
    ["3am (Asia/Calcutta)", Date.UTC(2026, 11, 30, 21, 30)],
    ["Jan 2 at 9am", new Date(2027, 0, 2, 9).getTime()],
    ["December 30 at 12:05am", new Date(2026, 11, 30, 0, 5).getTime()],
    ["at Jan 4th, 2027 7:49 PM.", new Date(2027, 0, 4, 19, 49).getTime()],
    ["2026-12-31 00:00 UTC)", Date.UTC(2026, 11, 31)],
    ["2026-12-31T08:15:00.000Z", Date.UTC(2026, 11, 31, 8, 15)],
    ["in 2 hours and 5 minutes", now + 125 * 60_000],
    ["in 1d 3h.", now + 27 * 3_600_000],
    ["in 11.5s.", now + 11_500],
    ["soon", 0],
    ["in a moment", 0],
    ["3", 0],
    ["Foo 3 at 9am", 0],
  ];
  for (const [words, at] of cases) assert.equal(resetTime(words, now), at, words);
});
