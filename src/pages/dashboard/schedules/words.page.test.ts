import { assert, test } from "../../../../test/pages/harness.ts";
import { resetOwnStates } from "../agents/model/own-state.ts";
import { labelFromId, projectName, tildePath } from "./names.ts";
import { HOUR, run, schedule } from "./schedules.fixture.ts";
import { dayWord, durationText, inText, whenText } from "./words.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

test("times read as a person would say them", () => {
  for (const [away, words] of [
    [20 * SECOND, "In a moment"],
    [45 * SECOND, "In 1 min"],
    [100 * MINUTE, "In 1 h 40 min"],
    [2 * HOUR, "In 2 h"],
    [13 * HOUR, ""],
  ] as const)
    assert.equal(inText(Date.now() + away), words);
  for (const [took, words] of [
    [59_600, "1 min"],
    [125_000, "2 min 5 s"],
    [4000, "4 s"],
  ] as const)
    assert.equal(durationText(run("done", { at: 1, finishedAt: 1 + took })), words);
  assert.equal(durationText(run("running", { finishedAt: undefined })), "");

  const now = Date.now();
  const days = [now, now + 24 * HOUR, now + 72 * HOUR, now - 72 * HOUR].map((at) => dayWord(at, "UTC"));
  assert.match(days.join("|"), /^Today\|Tomorrow\|\w{3}\|\w{3}, \w{3} \d+$/);
  const rule = { frequency: "weekly", timezone: "Asia/Tokyo", weekday: 1 } as const;
  assert.equal(
    whenText(schedule("x", { when: { ...rule, time: "00:30" } })),
    "Mondays at 12:30 AM (Asia/Tokyo)",
  );
  assert.equal(
    whenText(schedule("x", { when: { ...rule, time: "12:00" } })),
    "Mondays at 12:00 PM (Asia/Tokyo)",
  );
});

test("what no list names is named by its id or its path", () => {
  resetOwnStates();
  for (const [id, label] of [
    ["claude:claude-opus-4-1", "Opus 4.1"],
    ["claude:claude-opus-5[1m]", "Opus 5 (1M)"],
    ["codex:gpt-5.5", "Gpt 5.5"],
    ["kimi:", "Kimi"],
    ["", "Agent"],
  ] as const)
    assert.equal(labelFromId(id), label);
  assert.deepEqual(["/home/ada/code/shop", "/Users/ada", "/home", "/srv/shop"].map(tildePath), [
    "~/code/shop",
    "~",
    "/home",
    "/srv/shop",
  ]);
  assert.equal(projectName("/srv/old-shop/"), "old-shop");
});
