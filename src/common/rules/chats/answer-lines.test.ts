import assert from "node:assert/strict";
import { test } from "node:test";
import {
  chatTurnNudge,
  firstSpokenLine,
  needsUser,
  sanitizeAgentTaskPreview,
  trailingQuestion,
} from "./answer-lines.ts";

test("only a question on an answer's closing line counts", () => {
  for (const [answer, question] of [
    ["Done.\r\n\r\n1. Should I continue?\r\n", "Should I continue?"],
    ["> **Ready to merge?**", "Ready to merge?"],
    ["क्या मैं आगे बढ़ूँ?", "क्या मैं आगे बढ़ूँ?"],
    [`${"a".repeat(200)}?`, `${"a".repeat(159)}…`],
    ["继续吗？", "继续吗？"],
    ["هل أتابع؟", "هل أتابع؟"],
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

test("a closing request needs the user, and an offer does not", () => {
  const requests = [
    "Let me know when it's done.",
    "Unplug it, then send me a message.",
    "Please restart the app.",
    "Once you have signed in, come back.",
    "Push?",
  ];
  for (const line of requests) assert.equal(needsUser(`Built.\n${line}`), line);
  for (const line of ["Let me know if you want more.", "Next, we refactor.", "Now running the tests."])
    assert.equal(needsUser(line), "");
});

test("a failed turn needs the user, whatever it said", () => {
  assert.deepEqual(chatTurnNudge(false, "Push?"), { reason: "question", question: "" });
});

test("a task's preview leaves out attachments and marks", () => {
  for (const [text, preview] of [
    ["/var/folders/x/TemporaryItems/a b.png\nFix this", "Fix this"],
    ["/a/one.png /a/two.JSON look\nhere", "look here"],
    ["## Rename `snake_case` **now**", "Rename snakecase now"],
    ["a".repeat(300), "a".repeat(120)],
  ] as const)
    assert.equal(sanitizeAgentTaskPreview(text), preview);
});
