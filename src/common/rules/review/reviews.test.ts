import assert from "node:assert/strict";
import { test } from "node:test";
import type { ReviewLog, ReviewMessage } from "../../contract/records/chat-message.ts";
import { reviewCard } from "./review-card.ts";
import { endingOf, latestLine, readable, trimmed } from "./review-log.ts";

type Entry = ReviewLog["entries"][number];
const say = (t: string): Entry => ({ k: "say", t });
const think = (t: string): Entry => ({ k: "think", t });
const review = (more: Partial<ReviewMessage>): ReviewMessage => ({
  id: "r",
  at: 0,
  role: "assistant",
  kind: "review",
  text: "",
  ...more,
});

test("the newest thing that a reviewer did or said is one line", () => {
  const cases: [entries: Entry[], line: string][] = [
    [[], ""],
    [[think("One."), { k: "tool", name: "Read", detail: "a.ts" }], "Read a.ts"],
    [
      [think("I look at the cart.\n\nThis sum is wrong by a cent. Why is that?")],
      "This sum is wrong by a cent. Why is that?",
    ],
    [
      [think("It is short. This sentence is long enough to stand alone.")],
      "This sentence is long enough to stand alone.",
    ],
    [[say('{"sta')], "Writing the verdict"],
    [
      [say('```json\n{"status":"APPROVED","summary":"All \\"good\\"","issues":[{"severity":"CRIT')],
      'Writing the verdict. Summary: All "good"',
    ],
    [
      [say('{"issues":[{"severity":"CRITICAL","issue":"It crashes."')],
      "Writing the verdict. Must fix: It crashes.",
    ],
  ];
  for (const [entries, line] of cases) assert.equal(latestLine(entries), line);
  assert.deepEqual(readable([say('My verdict: {"status":"APPROVED"}')])[0]!.type, "prose");
});

test("a full log lets go of its oldest characters, and of a step only as a whole", () => {
  const step: Entry = { k: "tool", name: "Read", detail: "a long path" };
  assert.deepEqual(trimmed([think("abcdef"), say("xyz")], 5), {
    entries: [think("ef"), say("xyz")],
    dropped: 4,
  });
  assert.deepEqual(trimmed([step, say("xyz")], 5), { entries: [say("xyz")], dropped: 15 });
});

test("a review from before its record was saved is read back from its words", () => {
  const old = review({
    text: "**Review by Codex** · approved\n\nFine.\n\n**Still noted**\n**1. Nit** in `src/a.ts:12`\nThe name `x` is vague. It could say more.\nFix: Name it.\n\n**Other ways considered**\n- None",
  });
  const { action, label, summary, findings } = reviewCard(old);
  assert.deepEqual(
    [action, label, summary],
    ["PROCEED", "Review complete", "No blocking issues. The reviewer left these notes."],
  );
  assert.deepEqual(findings, [
    { title: "The name x is vague.", impact: "", priority: "Small detail", file: "src/a.ts", line: 12 },
  ]);
  const endings = ["stopped after 30 minutes", "stopped", "could not run"].map((words) =>
    endingOf(review({ text: `**Review** · ${words}\n\nWhy.` })),
  );
  assert.deepEqual([...endings, endingOf(old)], ["timeout", "stopped", "failed", ""]);
});
