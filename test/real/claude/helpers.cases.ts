/** What Claude leaves running after its turn. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";

const WAITS = "touch begun; until [ -e go ]; do sleep 0.1; done; echo built";

export const CASES: Record<string, RealCase> = {
  async "a command in the background outlives its turn, is listed, and its end is reported once"(open) {
    const pc = await open({
      script: {
        "Build it": [
          [{ tool: "Bash", input: { command: WAITS, description: "Build", run_in_background: true } }],
          [{ say: "It is building." }],
        ],
        "task-notification": [[{ say: "It is built." }]],
      },
    });
    given(await pc.send("Build it"));
    await until(() => pc.file("begun") !== null);
    const [listed] = pc.helpers().list();
    assert.deepEqual([listed?.shell, listed?.running], [true, true]);
    pc.write("go", "");
    await until(() => pc.rows().includes("text: It is built."));
    await until(() => !pc.app().turns.isWorking(pc.chat.chatId));
    assert.equal(pc.rows().filter((row) => row.startsWith("user: ")).length, 2);
  },

  async "a Planner message waits for a subagent that may write, shows its report, and can't write itself"(
    open,
  ) {
    const pc = await open({
      script: {
        Delegate: [[{ helper: "Count the files", background: true }], [{ say: "It is under way." }]],
        "Count the files": [[{ run: "until [ -e go ]; do sleep 0.1; done" }], [{ say: "There are three." }]],
        "There are three.": [[{ say: "The helper found three." }]],
        "Plan it": [[{ write: "written.txt", content: "x" }], [{ say: "Planned." }]],
      },
    });
    given(await pc.send("Delegate"));
    const turn = pc.send("Plan it", { mode: "planner" });
    await until(() => pc.app().events.some((event) => event.kind === "note"));
    assert.equal(pc.model.received("Plan it").length, 0);
    pc.write("go", "");
    given(await turn);
    assert.deepEqual(
      pc.rows().filter((row) => row.startsWith("text")),
      ["text: It is under way.", "text: The helper found three.", "text: Planned."],
    );
    assert.equal(pc.file("written.txt"), null);
  },
};
