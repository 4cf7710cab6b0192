import assert from "node:assert/strict";
import { test } from "node:test";
import { levelObjection, levelsFor, nameOf, normalizeLevel } from "./agent-approvals.ts";
import { card, questionsFit, sanitizeRow } from "./approval-card.ts";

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

test("a card that waits holds all that a yes would run, and the chat keeps the beginning", () => {
  assert.equal(card({ kind: "delete", tool: "rm" }).title, "Use rm");
  const command = `echo ${"x".repeat(100_000)}; rm -rf ~`;
  const diffs = Array.from({ length: 11 }, (_, index) => ({ path: `${index}`, new: command }));
  const asked = sanitizeRow({ kind: "edit", detail: command, diffs, state: "waiting" })!;
  assert.deepEqual([asked.detail, asked.diffs, asked.isCut], [command, diffs, undefined]);
  const kept = sanitizeRow({ ...asked, state: "allow" })!;
  assert.deepEqual([kept.detail, kept.diffs?.length], [`${command.slice(0, 4000)}\n...`, 8]);

  const endless = sanitizeRow({ detail: "x".repeat(3_000_000) })!;
  assert.deepEqual([endless.isCut, sanitizeRow(endless)], [true, endless]);
});

test("of a file that is given whole, a card shows what changes", () => {
  const lines = Array.from({ length: 3000 }, (_, index) => `line ${index}`);
  const old = lines.join("\n");
  const cases = [
    [old.replace("line 7\n", "one\ntwo\n"), "line 7", "one\ntwo"],
    [`${old}\nmore`, "", "more"],
    [old.replace("line 7\n", ""), "line 7", ""],
  ] as const;
  for (const [fresh, gone, come] of cases)
    assert.deepEqual(card({ diffs: [{ path: "a", old, new: fresh }] }).diffs, [
      { path: "a", old: gone, new: come },
    ]);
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
