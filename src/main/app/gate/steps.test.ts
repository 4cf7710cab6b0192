import assert from "node:assert/strict";
import test from "node:test";
import { runSteps } from "./steps.ts";

test("no step keeps the later ones from running: not one that throws, rejects or never ends", async () => {
  const failed: string[] = [];
  let hasWindow = false;
  await runSteps(
    "sign-in",
    [
      { name: "caches", run: () => assert.fail("broken") },
      { name: "backend", run: () => Promise.reject(new Error("gone")) },
      { name: "usage sync", run: () => new Promise(() => {}) },
      { name: "gate", holds: true, run: () => Promise.reject(new Error("offline")) },
      { name: "window", run: () => (hasWindow = true) },
    ],
    (source) => failed.push(source),
  );
  assert.deepEqual([hasWindow, failed], [true, ["sign-in: caches", "sign-in: backend", "sign-in: gate"]]);
});
