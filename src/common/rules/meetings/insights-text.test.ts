import assert from "node:assert/strict";
import { test } from "node:test";
import { insightsFromText, insightsToText, isEmptyInsights } from "./insights-text.ts";

const launch = {
  summary: "We ship on Friday.",
  sections: [{ title: "Launch", bullets: [{ text: "Ship Friday", children: ["Only if the checks pass"] }] }],
  next_steps: [
    { task: "Send the release notes", owner: "Dana" },
    { task: "Book the room", owner: null },
  ],
  done: ["Book the room"],
};

test("a summary survives the way through its text, and a copy begins with the meeting's name", () => {
  const text = `We ship on Friday.

## Action items
- [ ] Send the release notes · Dana
- [x] Book the room

## Launch
- Ship Friday
  - Only if the checks pass`;
  assert.equal(insightsToText(launch), text);
  assert.deepEqual(insightsFromText(text.replaceAll("\n", "\r\n")), launch);
  assert.equal(insightsToText(launch, { title: "Weekly sync" }), `Weekly sync\n\n${text}`);
});

test("an older meeting's lists are written as sections, and an empty one leaves no heading", () => {
  const older = { decisions: [], key_points: ["Prices stay", { text: "" }], next_steps: ["Call Bo"] };
  const text = "## Action items\n- [ ] Call Bo\n\n## Key points\n- Prices stay";
  assert.equal(insightsToText(older), text);
  assert.equal(insightsToText(null), "");
});

test("whatever is typed becomes the nearest summary", () => {
  const read = (text: string) => {
    const { summary, sections, next_steps, done } = insightsFromText(text);
    const points = sections.map(({ title, bullets }) => [
      title,
      ...bullets.map(({ text, children }) => [text, ...children].join(">")),
    ]);
    return [summary, points, next_steps.map(({ task, owner }) => `${task}|${owner ?? ""}`), done];
  };
  const cases: [typed: string, ...wanted: unknown[]][] = [
    ["- one\n* two", "one\ntwo", [], [], []],
    ["[x] Call Bo\nrest", "rest", [], ["Call Bo|"], ["Call Bo"]],
    ["# Plan\n• a\n\t- b\n      - c\n\n  - d", "", [["Plan", "a>b>c", "d"]], [], []],
    [
      "## ACTION items\nWrite · it · Ana Li\n- ask · all of them over there",
      "",
      [],
      ["Write · it|Ana Li", "ask · all of them over there|"],
      [],
    ],
    ["## Plan\n- [X] do   it · Bo", "", [["Plan"]], ["do it|Bo"], ["do it"]],
    ["## Action items\n - [ ]\n · Bo", "", [], ["· Bo|"], []],
  ];
  for (const [typed, ...wanted] of cases) assert.deepEqual(read(typed), wanted, typed);
});

test("only a text with nothing to keep is empty", () => {
  for (const nothing of ["", " \n\t\n", "## Action items\n"])
    assert.ok(isEmptyInsights(insightsFromText(nothing)));
  assert.ok(!isEmptyInsights(insightsFromText("## Later")));
});
