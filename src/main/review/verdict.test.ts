import assert from "node:assert/strict";
import { test } from "node:test";
import { fingerprintIssue, PeerReviewCoordinator, rankSeverity } from "./judge.ts";
import { parseReviewVerdict } from "./verdict.ts";

const CRASH = { severity: "CRITICAL", file: "a.ts", line: 3, issue: "It crashes on start." };
const NIT = { severity: "NIT", issue: "The name is vague." };
const json = (status: string, issues: unknown[] = [], more = {}) =>
  JSON.stringify({ status, issues, ...more });
const APPROVED = json("APPROVED");

test("only a plain and whole approval is one", () => {
  const fence = (text: string) => `Here is my review.\n\n\`\`\`json\n${text}\n\`\`\``;
  const cases: [answer: string, action: string, how?: { cut: boolean }][] = [
    [APPROVED, "PROCEED"],
    [fence(APPROVED), "PROCEED"],
    [APPROVED, "PROCEED", { cut: true }],
    ["LGTM.", "PROCEED"],
    ["This looks good to me, **no issues found**.", "PROCEED"],

    // Cut off.
    [json("APPROVED", [CRASH]).slice(0, -4), "UNREADABLE"],
    [fence(json("APPROVED", [CRASH]).slice(0, -9)), "UNREADABLE"],
    ['{"status":"APPROVED"', "UNREADABLE"],
    ["Approved", "UNREADABLE", { cut: true }],
    // Negated, hedged, or followed by a fault.
    ["This is not approved.", "UNREADABLE"],
    ["I can’t approve this.", "UNREADABLE"],
    ["Approved: false", "UNREADABLE"],
    ["LGTM once the login works.", "UNREADABLE"],
    ["Looks good. It deletes the user's files.", "UNREADABLE"],
    ["Approved?", "UNREADABLE"],
    // Empty, or of no known form.
    ["", "UNREADABLE"],
    [" \n", "UNREADABLE"],
    ["Done.", "UNREADABLE"],
    ["{}", "UNREADABLE"],
    ['{"status":"APPROVED"}', "UNREADABLE"],
    [json("CHANGES_REQUESTED"), "UNREADABLE"],
    [`${APPROVED}\n${json("REJECTED")}`, "UNREADABLE"],

    [json("APPROVED", [CRASH]), "REVISE_ACTOR"],
    [json("APPROVED", ["It crashes."]), "REVISE_ACTOR"],
    [json("APPROVED", [{ description: "It crashes." }]), "REVISE_ACTOR"],
    [json("APPROVED", [{ severity: "CRITICAL", file: "a.ts" }]), "REVISE_ACTOR"],
    [json("REJECTED", [], { summary: "It crashes." }), "REVISE_ACTOR"],
    [json("NOT_APPROVED", [], { summary: "It crashes." }), "REVISE_ACTOR"],
    [json("request_changes", [CRASH]), "REVISE_ACTOR"],
    ["No changes needed.", "REVISE_ACTOR"],
  ];
  for (const [answer, action, how] of cases)
    assert.equal(new PeerReviewCoordinator("Ada").processReview(answer, how).action, action, answer);
});

test("a request for changes that lists none has its summary as the finding", () => {
  const { issues } = parseReviewVerdict(json("REJECTED", [null, {}], { summary: "It crashes." }));
  assert.deepEqual(issues, [{ severity: "WARNING", issue: "It crashes." }]);
});

test("a finding that comes back is handed to the user, alone or when the rounds are spent", () => {
  const judge = new PeerReviewCoordinator("Ada");
  const ask = (...issues: unknown[]) => judge.processReview(json("CHANGES_REQUESTED", issues));
  const nextChange = () => Object.assign(judge, { currentRound: 0, isComplete: false });

  const first = ask(CRASH, NIT);
  assert.match(
    first.feedbackPrompt!,
    /by Ada for round 1 .*\n\n1\. \[CRITICAL\] a\.ts:3: It crashes on start\.\n2\. \[NIT\]: The name/s,
  );
  const second = ask(CRASH);
  assert.deepEqual([second.action, judge.isComplete], ["ESCALATE_TO_USER", true]);
  assert.match(second.message, /reviewed 2 times/);

  nextChange();
  judge.nitsBlock = false;
  assert.equal(ask({ ...NIT, severity: "style" }).action, "PROCEED");
  nextChange();
  const third = ask({ ...CRASH, title: "Another title" }, NIT);
  assert.deepEqual([third.action, third.stuck?.length], ["ESCALATE_TO_USER", 1]);
  assert.deepEqual(judge.previousFindings()[0], "• [CRITICAL] a.ts:3: It crashes on start.");
});

test("a reviewer's own words for a severity are ranked, and findings in any script are told apart", () => {
  assert.deepEqual(["High", "Blocker", "sev2", "", "Low", "Style"].map(rankSeverity), [3, 3, 2, 2, 1, 1]);
  const [one, other] = ["登录时崩溃", "密码以明文保存"].map((issue) => fingerprintIssue({ issue }));
  assert.notEqual(one, other);
});
