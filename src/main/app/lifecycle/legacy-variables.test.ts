import assert from "node:assert/strict";
import test from "node:test";
import { copyLegacyVariables } from "./legacy-variables.ts";

test("a variable of the earlier name fills in for the new one, unless that is set, even to nothing", () => {
  const env: Record<string, string> = { QUENBAR_A: "old", QUENBAR_B: "old", TAMSEL_B: "" };
  copyLegacyVariables(env);
  assert.deepEqual(env, { QUENBAR_A: "old", TAMSEL_A: "old", QUENBAR_B: "old", TAMSEL_B: "" });
});
