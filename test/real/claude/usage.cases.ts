/** What Home and the terminals read of a login and its sessions. */
import assert from "node:assert/strict";
import { findClaudeSession } from "../../../src/main/base/cli-logs/session-logs.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { ClaudeUsageReader } from "../../../src/main/usage/live/session-usage.ts";
import { usageBeside } from "../../../src/main/usage/usage.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";

export const CASES: Record<string, RealCase> = {
  async "asking for the usage windows calls no model, and names the plan"(open) {
    const pc = await open({ script: {}, login: "subscription" });
    const { ask, close } = usageBeside(pc.app());
    const { accounts } = await ask("usageWindows", {}).finally(close);
    assert.deepEqual([accounts[0]?.cli, accounts[0]?.plan], ["claude", "max"]);
    assert.equal(pc.model.requestCount(), 0);
  },

  async "the usage in Claude's own log is that of the chat"(open) {
    const pc = await open({ script: { Hello: [[{ say: "Hello." }]] } });
    given(await pc.send("Hello"));
    const { ask, close } = usageBeside(pc.app());
    const { totals } = (await ask("usageSummary", { repoPaths: [pc.project] }).finally(close)).summary;
    const session = await until(
      () => findClaudeSession(pc.project, { env: { HOME: pc.home } }),
      "a status file",
    );
    const reader = new ClaudeUsageReader(session.transcriptPath);
    await until(() => reader.poll().responses > 0, "an answer in the transcript");
    assert.deepEqual(reader.poll().sessionTotals, {
      input: totals.input,
      output: totals.output,
      total: totals.tokens,
    });
    assert.ok(totals.tokens > 0 && totals.turns === 1);
  },
};
