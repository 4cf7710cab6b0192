/** What Codex tells of subagents that the agent has waited for itself. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part, type Received } from "../model-server.ts";

/** One call returns as soon as one of its subagents has answered. */
const waitForRest = (request: Received): Part[] => {
  const heard = conversationOf(request);
  const ids = [...heard.matchAll(/"agent_id":"([^"]+)"/g)].map(([, id]) => id);
  const targets = ids.filter((id) => !heard.includes(`"${id}":{"completed"`));
  return [{ tool: "multi_agent_v1.wait_agent", input: { targets, timeout_ms: 30_000 } }];
};

export const CASES: Record<string, RealCase> = {
  async "subagents that the agent has waited for are not reported again"(open) {
    const pc = await open({
      script: {
        Delegate: [
          [{ helper: "Count the files" }, { helper: "Count the lines" }],
          waitForRest,
          waitForRest,
          [{ say: "Three files, nine lines." }],
        ],
        Thanks: [[{ say: "Any time." }]],
        "Count the files": [[{ run: "sleep 1" }], [{ say: "There are three." }]],
        "Count the lines": [[{ run: "sleep 2" }], [{ say: "There are nine." }]],
      },
    });
    given(await pc.send("Delegate"));
    given(await pc.send("Thanks"));
    assert.deepEqual(pc.rows().slice(1), [
      "agent: There are three.",
      "agent: There are nine.",
      "text: Three files, nine lines.",
      "meta",
      "user: Thanks",
      "text: Any time.",
      "meta",
    ]);
  },
};
