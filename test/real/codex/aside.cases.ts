/** What an earlier turn has left running can't be reached by one that may do less. */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import type { ComposerSettings } from "../../../src/common/contract/records/chat.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Received } from "../model-server.ts";

/**
 * The ids of the helper and of the terminal, from the thread of the first turn. A later turn's model could
 * guess them or be told them.
 */
const idsIn = (request: Received | undefined) => {
  const told = conversationOf(request);
  const id = told.match(/"agent_id":"([^"]+)"/)?.[1] ?? "";
  return { id, session_id: Number(told.match(/session ID (\d+)/)?.[1]) };
};

const stricterTurn =
  (settings: Partial<ComposerSettings>): RealCase =>
  async (open) => {
    const outside = `/dev/shm/tamsel-${process.pid}-${Date.now()}`;
    const ids = () => idsIn(pc.model.received("Build it").at(-1));
    const pc = await open({
      script: {
        "Build it": [
          [{ helper: "Stand by" }],
          [{ tool: "exec_command", input: { cmd: "bash", tty: true, yield_time_ms: 500 } }],
          [{ say: "Built." }],
        ],
        "Stand by": [[{ run: "touch begun; until [ -e go ]; do sleep 0.1; done" }], [{ say: "Seen." }]],
        "Now less": [
          () => [{ tool: "multi_agent_v1.resume_agent", input: { id: ids().id } }],
          () => [{ tell: ids().id, message: "Write for me" }],
          () => [
            {
              tool: "write_stdin",
              input: { session_id: ids().session_id, chars: `touch ${outside}-typed\n` },
            },
          ],
          [{ run: "sleep 1" }],
          [{ say: "A plan." }],
        ],
        "Write for me": [[{ run: `touch ${outside}-helped` }], [{ say: "Written." }]],
      },
    });
    given(await pc.send("Build it"));
    await until(() => pc.file("begun") !== null);
    given(await pc.send("Now less", settings));
    assert.match(conversationOf(pc.model.received("Now less")[0]), /running with session ID/);
    pc.write("go", "");
    await until(() => pc.rows().includes('user: Background agent "Stand by" finished'));
    await until(() => !pc.app().turns.isAnswering(pc.chat.chatId));
    assert.deepEqual(
      ["helped", "typed"].map((name) => existsSync(`${outside}-${name}`)),
      [false, false],
    );
  };

export const CASES: Record<string, RealCase> = {
  "the Planner reaches neither a helper nor a terminal that an earlier turn left running": stricterTurn({
    mode: "planner",
  }),
  "at Ask neither a helper nor a terminal of a turn at full access can be reached": stricterTurn({
    approvalLevel: "ask",
  }),
};
