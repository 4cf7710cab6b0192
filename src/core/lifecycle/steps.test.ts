/*
 * Checks that a failing step can't stop the launch, and that variables under an earlier prefix are
 * carried over to the current one. Both tests use plain in-memory values and need no desktop.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { copyLegacyVariables } from "./legacy-variables.ts";
import { runSteps } from "./steps.ts";

test("no step keeps the later ones from running: not one that throws, rejects or never ends", async () => {
  const failed: string[] = [];
  let hasWindow = false;
  await runSteps(
    "startup",
    [
      { name: "tray", run: () => assert.fail("no tray") },
      { name: "crash dumps", run: () => Promise.reject(new Error("unreadable")) },
      { name: "login PATH", run: () => new Promise(() => {}) },
      { name: "probe", holds: true, run: () => Promise.reject(new Error("no helper")) },
      { name: "window", run: () => (hasWindow = true) },
    ],
    (source) => failed.push(source),
  );
  // "login PATH" is missing from the failures because its promise stays pending, and the window
  // step still ran past it. The rejected holding step is reported like the others.
  assert.deepEqual([hasWindow, failed], [true, ["startup: tray", "startup: crash dumps", "startup: probe"]]);
});

test("a variable of the earlier name fills in for the new one, unless that is set, even to nothing", () => {
  // A has just the old name and is copied; B already exists under the new name and keeps its
  // value. The old entries stay in place.
  const env: Record<string, string> = { QUENBAR_A: "old", QUENBAR_B: "old", TAMSEL_B: "" };
  copyLegacyVariables(env);
  assert.deepEqual(env, { QUENBAR_A: "old", TAMSEL_A: "old", QUENBAR_B: "old", TAMSEL_B: "" });
});
