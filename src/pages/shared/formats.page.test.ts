import { assert, test } from "../../../test/pages/harness.ts";
import { fmtInt, relTime } from "./formats.ts";

test("a time reads as how long ago it was", () => {
  const now = new Date(2026, 2, 13, 12).getTime();
  const cases = {
    "-5": "just now",
    44: "just now",
    45: "1m ago",
    3599: "60m ago",
    86340: "24h ago",
    169200: "yesterday",
    561600: "7d ago",
    691200: "Mar 5",
  };
  for (const [seconds, text] of Object.entries(cases))
    assert.equal(relTime(new Date(now - Number(seconds) * 1000).toISOString(), now), text);
  assert.equal(relTime("no date", now), "·");
});

test("a number is whole and grouped, and anything else is 0", () => {
  assert.deepEqual([12345.6, undefined, "many", -0.2].map(fmtInt), ["12,346", "0", "0", "0"]);
});
