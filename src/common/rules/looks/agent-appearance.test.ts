import assert from "node:assert/strict";
import test from "node:test";
import { levelFor, surface } from "./agent-appearance.ts";

test("a saved level is kept within the scale, and anything that is no number means solid", () => {
  const saved = [12.5, -3, 250, "40", Number.NaN, undefined];
  assert.deepEqual(
    saved.map((light) => levelFor("light", { light, tamsel: 7 })),
    [12.5, 0, 100, 0, 0, 0],
  );
  assert.deepEqual([surface("light", 1).mode, surface("light", -1).mode], ["frosted", "solid"]);
});
