import assert from "node:assert/strict";
import { test } from "node:test";
import { fromClaudeResult, sanitize } from "./agent-edit-diff.ts";

const created = (content: string) => fromClaudeResult({ type: "create", filePath: "a", content })?.files[0];

test("a new file keeps its first lines and counts the rest", () => {
  const { added, more, hunks } = created(`${"x".repeat(10_000)}\n${"line\n".repeat(99)}`)!;
  assert.deepEqual([added, more, hunks[0]?.lines.length, hunks[0]?.lines[0]?.length], [100, 76, 24, 300]);
  assert.deepEqual(created(""), { path: "a", kind: "add", added: 0, removed: 0, hunks: [], more: 0 });
});

test("changes far apart become two runs, each with its context and its own line numbers", () => {
  const lines = [" 1", " 2", " 3", "+new", " 4", " 5", " 6", " 7", " 8", "-9", "\\ No newline"];
  const edit = fromClaudeResult({ filePath: "a", structuredPatch: [{ oldStart: 1, newStart: 1, lines }] });
  assert.deepEqual(edit?.files[0]?.hunks, [
    { oldStart: 2, newStart: 2, lines: [" 2", " 3", "+new", " 4", " 5"] },
    { oldStart: 7, newStart: 8, lines: [" 7", " 8", "-9"] },
  ]);
  assert.deepEqual(sanitize(edit), edit);
});

test("what carries no change is no edit", () => {
  for (const result of ["Error", { filePath: "a", structuredPatch: [] }, { type: "create", content: "x" }]) {
    assert.equal(fromClaudeResult(result), null);
  }
  assert.equal(sanitize({ files: [null, { path: "" }] }), null);
});

test("an edit that was changed by hand is capped again", () => {
  const file = {
    path: "p".repeat(5000),
    kind: "odd",
    added: -3,
    removed: "2.9",
    hunks: [{ lines: Array(40).fill("+x") }],
  };
  const { files } = sanitize({ files: Array(9).fill(file) })!;
  const { path, kind, added, removed, hunks } = files[0]!;
  assert.deepEqual(
    [files.length, path.length, kind, added, removed, hunks[0]?.lines.length],
    [8, 1000, "update", 0, 2, 24],
  );
});
