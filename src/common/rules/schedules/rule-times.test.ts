import assert from "node:assert/strict";
import { test } from "node:test";
import { Temporal } from "temporal-polyfill";
import { nextRun, type RuleTime, repeatOptions } from "./rule-times.ts";

const START = Temporal.PlainDate.from("2026-01-01");
const DAYS = 731;

/** A change at midnight, one of half an hour, both hemispheres, and a zone without any. */
const ZONES = [
  "Europe/Berlin",
  "America/New_York",
  "Australia/Lord_Howe",
  "America/Santiago",
  "Asia/Kathmandu",
];
const TIMES = ["00:00", "00:30", "01:30", "01:45", "02:15", "02:30", "23:59"];

/** Each instant of two years at which the rule is due, by another library's rules for clocks that change. */
function reference({ frequency, time, timezone, weekday }: RuleTime): number[] {
  const instants: number[] = [];
  for (let ahead = 0; ahead < DAYS; ahead += 1) {
    const date = START.add({ days: ahead });
    const day = date.dayOfWeek % 7;
    if (frequency === "weekdays" && (day === 0 || day === 6)) continue;
    if (frequency === "weekly" && day !== weekday) continue;
    const wall = date.toPlainDateTime(Temporal.PlainTime.from(time));
    const first = wall.toZonedDateTime(timezone, { disambiguation: "earlier" });
    if (first.toPlainDateTime().equals(wall)) instants.push(first.epochMilliseconds);
  }
  return instants;
}

for (const timezone of ZONES)
  test(`two years of every rule in ${timezone} agree with another calendar`, () => {
    // Clocks change on these two days.
    const rules = TIMES.flatMap((time): RuleTime[] => [
      { frequency: "daily", time, timezone, weekday: 0 },
      { frequency: "weekdays", time, timezone, weekday: 0 },
      ...[0, 6].map((weekday) => ({ frequency: "weekly" as const, time, timezone, weekday })),
    ]);
    for (const rule of rules) {
      const due = reference(rule);
      const found = due.slice(1).map((_, index) => nextRun(rule, due[index]!));
      assert.deepEqual(found, due.slice(1), JSON.stringify(rule));
    }
  });

test("between the two showings of a time, the day has had its run", () => {
  const rule: RuleTime = { frequency: "daily", time: "01:30", timezone: "America/New_York", weekday: 0 };
  const first = Date.parse("2026-11-01T05:30Z");
  assert.equal(nextRun(rule, first - 1), first);
  assert.equal(nextRun(rule, first + 60_000), Date.parse("2026-11-02T06:30Z"));
});

test("a rule is refused with the first sentence that applies", () => {
  const rule = { frequency: "weekly", time: "08:00", timezone: "Asia/Kolkata", missed: "skip", weekday: "2" };
  assert.deepEqual(repeatOptions({ ...rule, id: "x" }), { ...rule, weekday: 2 });
  assert.equal(repeatOptions({ ...rule, frequency: "daily" }).weekday, 0);
  for (const [wrong, sentence] of [
    [{ frequency: "monthly", time: "24:00" }, "Choose a frequency."],
    [{ time: "9:00" }, "Choose a valid time."],
    [{ time: "24:00" }, "Choose a valid time."],
    [{ timezone: "x".repeat(101) }, "Choose a timezone."],
    [{ timezone: "" }, "Choose a valid timezone, such as Asia/Kolkata."],
    [{ missed: "" }, "Choose what happens when a run is missed."],
    [{ weekday: 1.5 }, "Choose a weekday."],
    [{ weekday: 7 }, "Choose a weekday."],
  ] as const)
    assert.throws(() => repeatOptions({ ...rule, ...wrong }), { message: sentence });
});
