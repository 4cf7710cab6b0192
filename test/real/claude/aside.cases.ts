/** What an earlier turn has left running can't be reached by one that may do less. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part } from "../model-server.ts";

const tellHelper =
  ({ running }: { running: boolean }): RealCase =>
  async (open) => {
    const id = () => conversationOf(pc.model.received("Build it").at(-1)).match(/agentId: (\w+)/)?.[1] ?? "";
    const tell = (): Part[] => [{ tell: id(), message: "Write for me" }];
    const pc = await open({
      script: {
        "Build it": [[{ helper: "Stand by", background: true }], [{ say: "Built." }]],
        "Stand by": [[{ run: "touch begun; until [ -e go ]; do sleep 0.1; done" }], [{ say: "Seen." }]],
        "Write for me": [[{ run: "touch helped" }], [{ say: "Written." }]],
        "Now less": [tell, [{ run: "sleep 2" }], [{ say: "Told." }]],
      },
    });
    given(await pc.send("Build it"));
    await until(() => pc.file("begun") !== null);
    if (!running) {
      pc.write("go", "");
      await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    }
    const turn = pc.send("Now less", { approvalLevel: "ask" });
    if (!running) assert.equal((await pc.decide("deny")).detail, "touch helped");
    given(await turn);
    pc.write("go", "");
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.equal(pc.file("helped"), null);
  };

export const CASES: Record<string, RealCase> = {
  async "a message beside a server that runs knows of it, and leaves one of its own running"(open) {
    const serve = [{ tool: "Bash", input: { command: "touch serving; sleep 600", run_in_background: true } }];
    const pc = await open({
      script: {
        "Serve the pages": [serve, [{ say: "They are up." }]],
        "Serve the pictures": [serve, [{ run: "touch served" }], [{ say: "They are up, too." }]],
      },
    });
    const turn = pc.send("Serve the pages", { approvalLevel: "ask" });
    await pc.decide("allow");
    given(await turn);
    given(await pc.send("Serve the pictures", { approvalLevel: "full" }));
    assert.equal(pc.file("served"), "");
    assert.match(
      conversationOf(pc.model.received("Serve the pictures")[0]),
      /<status>stopped<.*Still running in the background .*: "touch serving; sleep 600"/s,
    );
    const servers = pc.helpers().list();
    assert.deepEqual(
      servers.map(({ running }) => running),
      [true, true],
    );
  },
  "at Ask a running subagent of a turn at full access can't be sent to work": tellHelper({ running: true }),
  "at Ask a finished subagent of a turn at full access asks before it works again": tellHelper({
    running: false,
  }),
};
