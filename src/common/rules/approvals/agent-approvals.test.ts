import assert from "node:assert/strict";
import { test } from "node:test";
import { levelObjection, levelsFor, nameOf, normalizeLevel, sanitizeRow } from "./agent-approvals.ts";
import { card, moreDiffsText, questionsFit } from "./approval-card.ts";

test("an agent that can't keep to a level objects to it", () => {
  const cases: [string, unknown, string, boolean][] = [
    ["claude", " ASK ", "ask", true],
    ["codex", "auto", "auto", true],
    ["claude", "always", "ask", true],
    ["agy", undefined, "full", true],
    ["agy", "ask", "ask", false],
    ["agy", "auto", "auto", false],
    ["constructor", "ask", "ask", false],
  ];
  for (const [cli, level, normal, works] of cases)
    assert.deepEqual([normalizeLevel(level), levelObjection(cli, level) === ""], [normal, works]);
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
