import assert from "node:assert/strict";
import { test } from "node:test";
import { effectiveLevel, levelsFor, nameOf, sanitizeRow } from "./agent-approvals.ts";
import { card, moreDiffsText, questionsFit } from "./approval-card.ts";

test("a level counts only with a CLI that offers it", () => {
  const cases: [string, unknown, string][] = [
    ["claude", " ASK ", "ask"],
    ["codex", "auto", "auto"],
    ["claude", "always", "ask"],
    ["claude", undefined, "full"],
    ["agy", "ask", "full"],
    ["constructor", "ask", "full"],
  ];
  for (const [cli, level, effective] of cases) assert.equal(effectiveLevel(cli, level), effective);
});

test("the menu says why a level can't be had", () => {
  const disabled = (cli: string) => levelsFor(cli).map(({ why, disabled }) => disabled && why);
  assert.deepEqual(disabled("claude"), [false, false, false]);
  assert.deepEqual(disabled("agy"), ["Not available for Agy yet", "Not available for Agy yet", false]);
  assert.deepEqual([disabled("other")[0], nameOf("other")], ["Not available for this agent", "The agent"]);
});

test("a card keeps to its limits, and says how many changes it leaves out", () => {
  assert.equal(card({ detail: "x".repeat(4000) }).detail.length, 4000);
  assert.equal(card({ detail: "x".repeat(4001) }).detail, `${"x".repeat(4000)}\n...`);
  assert.equal(card({ kind: "delete", tool: "rm" }).title, "Use rm");

  const many = card({ kind: "edit", diffs: Array(11).fill({ path: "a", old: "", other: 1 }) });
  assert.deepEqual(
    [many.title, many.diffs?.length, many.diffs?.[0]],
    ["Edit files", 8, { path: "a", old: "" }],
  );
  assert.equal(moreDiffsText(sanitizeRow(many)!), "3 more changes not shown");
  assert.equal(moreDiffsText(card({ diffs: [{}] })), "");
});

const questions = (count: number, options = 1, id = "q") =>
  Array(count).fill({
    id,
    prompt: "Which?",
    allowMultiple: "true",
    options: Array(options).fill({ id, label: "This" }),
  });

test("a saved row is checked, and passes the check again unchanged", () => {
  const long = "x".repeat(20_000);
  const given = {
    kind: "edit",
    title: long,
    detail: long,
    note: long,
    reason: long,
    diffs: Array(9).fill({ new: long }),
  };
  const own = {
    cursorRequest: "question",
    questions: questions(13, 31, long),
    requestId: long,
    state: "pending",
  };
  const row = sanitizeRow({ ...given, ...own, cli: "cursor" });
  assert.deepEqual(sanitizeRow(row), row);
  assert.deepEqual([row?.state, row?.requestId.length, row?.title.length], ["waiting", 200, 204]);
  assert.deepEqual([row?.questions?.length, row?.questions?.[0]?.options.length], [12, 30]);
  assert.equal(row?.questions?.[0]?.allowMultiple, false);
  assert.equal(sanitizeRow({ ...own, cli: "claude" })?.questions, undefined);
  assert.equal(sanitizeRow("text"), null);
});

test("questions that a row would cut are recognised", () => {
  const cases = [questions(12, 30), questions(13), questions(1, 31), questions(1, 1, "x".repeat(201))];
  assert.deepEqual(cases.map(questionsFit), [true, false, false, false]);
});
