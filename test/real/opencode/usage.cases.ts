/** What a chat and Home say that OpenCode has used. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { usageBeside } from "../../../src/main/usage/usage.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { USAGE } from "./opencode-wire.ts";

export const CASES: Record<string, RealCase> = {
  async "an answer counts what its model service has counted, with its subagents, and so does Home"(open) {
    const pc = await open({
      script: {
        "Look thrice": [[{ run: "true" }], [{ run: "true" }], [{ say: "Seen." }]],
        "Ask around": [[{ helper: "Look for me" }], [{ say: "Found." }]],
        "Look for me": [[{ run: "true" }], [{ say: "Here." }]],
        "the summary process": [[{ say: "The quince summary." }]],
        "Tell the tale": [[{ run: "true" }], [{ say: "Once", until: "never" }]],
      },
    });
    given(await pc.send("Look thrice"));
    given(await pc.send("Ask around"));
    given(await pc.send("/compact"));
    await pc.restart();
    given(await pc.send("Look thrice"));
    const turn = pc.send("Tell the tale");
    await until(() => pc.streamed().endsWith("Once"));
    await pc.app().zp.chatStop(pc.chat);
    await turn;

    // Nobody has counted the request that Stop cut off.
    const requests = [3, 4, 1, 3, 1];
    const closing = pc.saved().messages.flatMap((row) => (row.kind === "meta" ? row : []));
    assert.deepEqual(
      closing.map(({ usage }) => ({ ...usage, costUsd: usage?.costUsd?.toFixed(3) })),
      requests.map((count) => ({
        input: count * USAGE.prompt_tokens,
        output: count * USAGE.completion_tokens,
        cacheRead: count * USAGE.prompt_tokens_details.cached_tokens,
        cacheWrite: 0,
        costUsd: (count * 0.006).toFixed(3),
      })),
    );
    assert.equal(closing.at(-1)?.contextTokens, USAGE.prompt_tokens, "the last request fills the window");
    const { ask, close } = usageBeside(pc.app());
    const { summary } = await ask("usageSummary", { repoPaths: [pc.project] }).finally(close);
    assert.equal(summary.totals.tokens, 12 * (USAGE.prompt_tokens + USAGE.completion_tokens));
  },
};
