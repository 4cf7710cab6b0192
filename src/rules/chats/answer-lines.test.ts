/*
 * Pins down which line of an answer a list or notice would show, with literal answers beside the
 * text expected of them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { firstSpokenLine, trailingQuestion } from "./answer-lines.ts";

test("only a question on an answer's closing line counts", () => {
  // The long case has 201 characters: 159 are kept and the ellipsis makes 160. "??" fails for want
  // of a letter.
  for (const [answer, question] of [
    ["Done.\r\n\r\n1. Should I continue?\r\n", "Should I continue?"],
    ["> **Ready to merge?**", "Ready to merge?"],
    ["क्या मैं आगे बढ़ूँ?", "क्या मैं आगे बढ़ूँ?"],
    [`${"a".repeat(200)}?`, `${"a".repeat(159)}…`],
    ["Why? Because.", ""],
    ["Done.\n```\nx ?\n```", ""],
    ["??", ""],
  ] as const)
    assert.equal(trailingQuestion(answer), question);
});

test("the first spoken line skips headings, code and rules", () => {
  assert.equal(
    firstSpokenLine("# Result\n```\ncode\n```\n---\n- See [the **log**](/a.txt) in `dist`."),
    "See the log in dist.",
  );
});
