import assert from "node:assert/strict";
import { test } from "node:test";
import { dateForm } from "./date-form.ts";

test("a time is on the named zone's clock, or on this computer's wherever it has moved to", (t) => {
  const { TZ } = process.env;
  t.after(() => {
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  const write = dateForm({ day: "numeric", hour: "2-digit", minute: "2-digit" }, "en-GB");
  // Between them, Berlin's clocks go back.
  const times = ["2026-10-24T23:30Z", "2026-10-25T23:30Z"].map(Date.parse);
  for (const [zone, expected] of [
    ["Europe/Berlin", ["25, 01:30", "26, 00:30"]],
    ["Asia/Kolkata", ["25, 05:00", "26, 05:00"]],
  ] as const) {
    process.env.TZ = zone;
    assert.deepEqual(
      times.map((at) => write(at)),
      expected,
    );
    assert.deepEqual(
      times.map((at) => write(at, "Europe/Berlin")),
      ["25, 01:30", "26, 00:30"],
    );
  }
  assert.equal(write(Number.NaN), "Invalid Date");
});
