/** What Codex tells its agent of subagents by itself, by the older calls and by those of the newer models. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type ModelScript, type Part, type Received } from "../model-server.ts";

const NEWER = { coderChoiceId: "codex:gpt-6-astra" };
const spawn = (task_name: string, message: string): Part => ({
  tool: "collaboration.spawn_agent",
  input: { task_name, message, fork_turns: "none" },
});
const WAIT: Part = { tool: "collaboration.wait_agent", input: { timeout_ms: 30_000 } };

/** Waits for the subagents that haven't answered yet. Each such call returns as soon as one of them has. */
const waitForRest = (request: Received): Part[] => {
  const heard = conversationOf(request);
  const ids = [...heard.matchAll(/"agent_id":"([^"]+)"/g)].map(([, id]) => id);
  const targets = ids.filter((id) => !heard.includes(`"${id}":{"completed"`));
  return [{ tool: "multi_agent_v1.wait_agent", input: { targets, timeout_ms: 30_000 } }];
};

/**
 * Checks that nothing follows the agent's last words, since it knows by then how its subagents have ended.
 */
const endsKnown =
  (script: ModelScript, chat = {}): RealCase =>
  async (open) => {
    const pc = await open({ chat, script });
    given(await pc.send("Delegate"));
    await until(() => pc.app().turns.work.all.length === 0);
    assert.deepEqual(pc.rows().slice(-2), ["text: All told.", "meta"]);
  };

export const CASES: Record<string, RealCase> = {
  async "a Planner's subagent and one that Build has started beside it are both listed and reported on"(
    open,
  ) {
    const works = (file: string, says: string) => [
      [{ run: `until [ -e ${file} ]; do sleep 0.1; done` }],
      [{ say: says }],
    ];
    const pc = await open({
      script: {
        "Plan it": [[{ helper: "Count the files" }], [{ say: "Planned." }]],
        "Count the files": works("counted", "There are three."),
        "Build it": [[{ helper: "Write the total" }], [{ say: "Under way." }]],
        "Write the total": works("written", "Written."),
        "Thank you": [[{ say: "You are welcome." }]],
        "There are three.": [[{ say: "The scout found three." }]],
        "Written.": [[{ say: "The total is there." }]],
      },
    });
    given(await pc.send("Plan it", { mode: "planner" }));
    given(await pc.send("Build it", { mode: "build" }));
    const states = () =>
      pc
        .helpers()
        .list()
        .map(({ status }) => status);
    assert.deepEqual(states(), ["running", "running"]);
    pc.write("counted", "");
    await until(() => pc.rows().includes("text: The scout found three."));
    await until(() => !pc.app().turns.isAnswering(pc.chat.chatId));
    // The chat is back in its first thread. The process of the second one, with its subagent, goes on.
    given(await pc.send("Thank you"));
    assert.deepEqual(states(), ["completed", "running"]);
    pc.write("written", "");
    await until(() => pc.rows().includes("text: The total is there."));
    await until(() => pc.app().turns.work.all.length === 0);
    assert.deepEqual(states(), ["completed", "completed"]);
  },

  "a subagent that ended during a command is not reported again": endsKnown({
    Delegate: [[{ helper: "Count the files" }], [{ run: "sleep 3" }], [{ say: "All told." }]],
    "Count the files": [[{ say: "There are three." }]],
  }),

  "a subagent that the agent itself has closed is not reported": endsKnown({
    Delegate: [
      [{ helper: "Count the files" }],
      (request) => {
        const [, target] = /"agent_id":"([^"]+)"/.exec(conversationOf(request)) ?? [];
        return [{ tool: "multi_agent_v1.close_agent", input: { target } }];
      },
      [{ say: "All told." }],
    ],
    "Count the files": [[{ say: "Counting.", until: "never" }]],
  }),

  "subagents of a newer model that ended before its last words are not reported again": endsKnown(
    {
      Delegate: [
        [spawn("files", "Count the files"), spawn("lines", "Count the lines")],
        [WAIT],
        [WAIT],
        [{ say: "All told." }],
      ],
      "Count the files": [[{ run: "sleep 1" }], [{ say: "There are three." }]],
      "Count the lines": [[{ run: "sleep 3" }], [{ say: "There are nine." }]],
    },
    NEWER,
  ),

  async "a subagent of a newer model that ends during its last words is still reported on"(open) {
    const pc = await open({
      chat: NEWER,
      script: {
        Delegate: [[spawn("files", "Count the files")], [{ say: "It is under way.", until: "helped" }]],
        "Count the files": [[{ say: "There are three.", until: "speaking" }]],
        "Tamsel note": [[{ say: "The helper found three." }]],
      },
    });
    const turn = pc.send("Delegate");
    await until(() => pc.streamed().endsWith("way."));
    pc.model.release("speaking");
    await until(() => pc.rows().includes("agent: There are three."));
    pc.model.release("helped");
    given(await turn);
    await until(() => pc.rows().includes("text: The helper found three."));
  },

  async "subagents that the agent has waited for are not reported again"(open) {
    const pc = await open({
      script: {
        Delegate: [
          [{ helper: "Count the files" }, { helper: "Count the lines" }],
          waitForRest,
          waitForRest,
          [{ say: "Three files, nine lines." }],
        ],
        "Count the files": [[{ run: "sleep 1" }], [{ say: "There are three." }]],
        "Count the lines": [[{ run: "sleep 2" }], [{ say: "There are nine." }]],
      },
    });
    given(await pc.send("Delegate"));
    await until(() => pc.app().turns.work.all.length === 0);
    assert.deepEqual(pc.rows().slice(1), [
      "agent: There are three.",
      "agent: There are nine.",
      "text: Three files, nine lines.",
      "meta",
    ]);
  },
};
