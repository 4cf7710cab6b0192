import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { TerminalReview } from "../../common/contract/records/terminals.ts";
import { CODEX } from "../turns/agents.fixture.ts";
import { CRASH, judges, reviewsFor } from "./reviews.fixture.ts";

test("what an agent in a terminal changes is reviewed until it is approved, and it alone is sent the findings", async (t) => {
  const { reviews, engine, repoPath } = await reviewsFor(t);
  const news: TerminalReview[] = [];
  const sent: string[] = [];
  const session = {
    cwd: repoPath,
    repoPath,
    worktreePath: repoPath,
    worktrees: [],
    branchSlug: "cart",
    agentName: "Ada",
    coderChoiceId: "claude:claude-fable-5-1",
    coderCli: "claude",
    reviewerChoiceId: CODEX,
    fullPermissions: true,
    env: {},
    notes: [],
    loginId: "",
    // The disk's clock is a little behind.
    startedAt: Date.now() - 1000,
    closed: new AbortController().signal,
    tell: (review: TerminalReview) => void news.push(review),
    send: async (text: string) => sent.push(text) > 0,
  };
  const { turnEnded } = reviews.openSession(session);
  async function turn(content: string, reviewer?: ReturnType<typeof judges>) {
    if (reviewer) engine.next.push(reviewer);
    writeFileSync(join(repoPath, "a.txt"), content);
    await turnEnded();
    return news.splice(0);
  }

  const asked = { event: "review-done", action: "REVISE_ACTOR", findings: 1, isSent: true };
  const begun = { event: "review-start", round: 1 };
  assert.deepEqual(await turn("one\n", judges("CHANGES_REQUESTED", [CRASH])), [begun, asked]);
  assert.match(sent.join(), /1\. \[CRITICAL\] a\.txt:1: It crashes\./);
  const { prompt, options } = engine.last;
  assert.match(prompt, /written by Claude Code Fable 5\.1\..*Finish cart.*\+one/s);
  assert.deepEqual([options.choiceId, options.noTools], [CODEX, true]);

  const failed = { event: "review-error", error: "The reviewer produced nothing." };
  assert.deepEqual(await turn("two\n", () => {}), [begun, failed]);
  const approved = { event: "review-done", action: "PROCEED", findings: 0, isSent: false };
  assert.deepEqual(await turn("two\n", judges("APPROVED")), [begun, approved]);
  assert.deepEqual(await turn("two\n"), []);
  assert.equal(sent.length, 1);

  await reviews.openSession({ ...session, reviewerChoiceId: "" }).turnEnded();
  assert.equal(engine.agents.length, 3);
});
