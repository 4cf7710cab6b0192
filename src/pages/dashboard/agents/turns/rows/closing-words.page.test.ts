import { closing } from "../../../../../../test/pages/agents/records.ts";
import { assert, test } from "../../../../../../test/pages/harness.ts";
import { closingWords } from "./closing-words.ts";

const usage = { input: 5000, cacheRead: 3000, output: 900, costUsd: 0 };
const model = { choiceId: "claude:opus", label: "Opus", cli: "Claude", effort: "xhigh" } as const;

test("the line counts new input only, and the details say where the rest came from", () => {
  assert.deepEqual(closingWords(closing({ durationMs: 65_000, usage })), {
    line: "1m 5s  ·  2.0k / 900",
    details: "Input: 3.0k read from cache, 0 written to cache, 2.0k fresh",
  });
  assert.deepEqual(closingWords(closing({ durationMs: undefined })), { line: "0s", details: "" });
});

test("it names the model that did the work, and how it came to", () => {
  const picked = { ...model, auto: true, autoReason: "a hard task", fast: true, fallback: "Sonnet" } as const;
  assert.deepEqual(closingWords(closing({ durationMs: 4_821_000, model: picked })), {
    line: "1h 20m 21s  ·  Auto: Opus  ·  Extra high effort",
    details:
      "Claude Opus, Extra high effort, fast mode, answered by Sonnet, the backup model\nPicked by Auto: a hard task",
  });
});

test("after a report the line is of the whole turn", () => {
  const turn = { durationMs: 59_500, usage: { input: 2_500_000, output: 1000 } };
  assert.deepEqual(closingWords(closing({ durationMs: 2000, usage, turn })), {
    line: "1m 0s  ·  2.5M / 1.0k",
    details: "Whole turn, from your message to this answer. The last report alone: 2s, 2.0k / 900",
  });
});
