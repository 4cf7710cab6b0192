import { assert, test } from "../../../../../../test/pages/harness.ts";
import { afterSavedBlock } from "../../../../../common/rules/chats/streamed-text.ts";
import { workingWords } from "../../conversation/streaming/working-words.ts";
import { newLiveTurn } from "../work/live-turn.ts";
import { revealMore, tailOf, thoughtLine } from "./live-text-rules.ts";

test("a cut tail begins at a word, unless its first space is at the very start or far in", () => {
  for (const [space, kept] of [
    [12, 1187],
    [79, 1120],
    [0, 1200],
    [80, 1200],
  ] as const) {
    assert.equal(tailOf(`${"x".repeat(100 + space)} `.padEnd(1300, "y"), 1200).length, kept);
  }
  assert.equal(tailOf("short enough", 1200), "short enough");
});

test("thinking is summed up by the end of its last line", () => {
  assert.equal(thoughtLine(" \n"), "Thinking…");
  assert.equal(thoughtLine("first\n  last \n\n"), "last");
  assert.equal(thoughtLine("a".repeat(80) + "b".repeat(120)), `…${"b".repeat(120)}`);
});

test("a saved block takes its own words out of the stream, or all when it is not their beginning", () => {
  for (const [saved, left] of [
    [" One.\n", "Two."],
    ["Two.", ""],
    ["Other", ""],
    [" ", ""],
  ]) {
    assert.equal(afterSavedBlock("\nOne.\n\nTwo.", saved!), left);
  }
});

test("a burst is let out over several paints, and never in the middle of a character", () => {
  const steps = [0];
  while (steps.at(-1)! < 100) steps.push(revealMore("x".repeat(100), steps.at(-1)!));
  assert.deepEqual(steps, [0, 30, 51, 69, 87, 100]);
  assert.equal(revealMore(`${"x".repeat(17)}😀 and more`, 0), 19);
});

test("the working word changes every eight seconds, and gives way to a status or a long silence", () => {
  const NONE = { input: 0, output: 0 };
  const live = { ...newLiveTurn("chat", 0), lastEventAt: 0 };
  const labels = [7.4, 7.5, 48, 56, 1800].map((seconds) => workingWords(live, NONE, seconds * 1000).label);
  assert.deepEqual(labels, [
    "Thinking…",
    "Working…",
    "Considering…",
    "Thinking…",
    "Still running, quiet for 30 min…",
  ]);
  assert.deepEqual(workingWords({ ...live, status: "Transcribing audio" }, NONE, 65_000), {
    label: "Transcribing audio…",
    figures: "(1m 5s)",
    quiet: false,
  });
});
