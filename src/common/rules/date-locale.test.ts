import assert from "node:assert/strict";
import { test } from "node:test";
import { dateLocale } from "./date-locale.ts";

test("dates are English, in the order and on the clock of the computer's region", () => {
  const at = new Date(2026, 11, 28, 18, 5);
  for (const [LC_TIME, expected] of [
    ["de_DE.UTF-8", "28 Dec 2026, 18:05"],
    ["en_US.UTF-8", "Dec 28, 2026, 6:05 PM"],
    ["en_GB", "28 Dec 2026, 18:05"],
    ["zh_CN.UTF-8", "28 Dec 2026, 18:05"],
    ["ar_EG.UTF-8", "28 Dec 2026, 6:05 pm"],
  ] as const) {
    const written = at.toLocaleString(dateLocale({ LC_TIME }), { dateStyle: "medium", timeStyle: "short" });
    assert.equal(written.replaceAll(/\s/g, " "), expected, LC_TIME);
  }
  // What names no language is passed over.
  for (const LC_TIME of ["C", "C.UTF-8", "POSIX", "??"]) assert.equal(dateLocale({ LC_TIME }), dateLocale());
});
