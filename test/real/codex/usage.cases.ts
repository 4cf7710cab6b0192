/** What Home and the terminals read in Codex's own log. */
import assert from "node:assert/strict";
import { findCodexRollout } from "../../../src/main/base/cli-logs/session-logs.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { CodexUsageReader } from "../../../src/main/usage/live/session-usage.ts";
import { usageBeside } from "../../../src/main/usage/usage.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";

export const CASES: Record<string, RealCase> = {
  async "its log tells the usage windows, the turn's end and the chat's tokens"(open) {
    const pc = await open({ script: { Hello: [[{ say: "Hello." }]] } });
    given(await pc.send("Hello"));
    const reader = new CodexUsageReader(findCodexRollout(pc.project, { env: { HOME: pc.home } }));
    await until(() => reader.poll() && reader.takeTurnEnded(), "the turn's end in the log");

    const requests = pc.model.requestCount();
    const { ask, close } = usageBeside(pc.app());
    const asked = [ask("usageSummary", { repoPaths: [pc.project] }), ask("usageWindows", {})] as const;
    const [{ summary }, { accounts }] = await Promise.all(asked).finally(close);
    assert.ok(summary.totals.tokens > 0);
    assert.equal(reader.poll().sessionTotals.total, summary.totals.tokens);
    const [window] = accounts.find(({ cli }) => cli === "codex")?.windows ?? [];
    assert.deepEqual([window?.label, window?.usedPercent], ["5 hours", 13]);
    assert.equal(pc.model.requestCount(), requests);
  },
};
