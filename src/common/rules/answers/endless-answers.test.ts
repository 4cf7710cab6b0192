import assert from "node:assert/strict";
import test from "node:test";
import { choicesFence, choicesIn } from "./agent-choices.ts";

// Whatever is read from an answer's text again for each part of it runs into this file's time limit.
test("an answer with hundreds of thousands of choices offers six of them", () => {
  const options = Array.from({ length: 300_000 }, (_, index) => ({ title: `Option ${index}`, detail: "" }));
  assert.deepEqual(choicesIn(choicesFence(options)), options.slice(0, 6));
});
