/** Codex hands a command over from within its sandbox, which ends whatever a command leaves running. */
import assert from "node:assert/strict";
import { jobsBeside, untilFile } from "../../../src/main/jobs/jobs.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const SETTLED = "jobs have settled";

export const CASES: Record<string, RealCase> = {
  async "in Ask a job is refused in the sandbox, and runs outside after its card"(open) {
    const cmd = `tamsel-job start --key build --command '${untilFile("go")}' --verify 'touch built'`;
    const input = { cmd, sandbox_permissions: "require_escalated", justification: "It must go on." };
    const pc = await open({
      script: {
        "Make the release": [
          [{ run: cmd }],
          [{ tool: "exec_command", input }],
          [{ run: "tamsel-job status build" }],
          [{ say: "Started." }],
        ],
        [SETTLED]: [[{ say: "Built." }]],
      },
    });
    jobsBeside(pc.app());
    const turn = pc.send("Make the release", { approvalLevel: "ask" });
    assert.match((await pc.decide("allow")).detail, /touch built/);
    await until(() => pc.app().events.some(({ kind }) => kind === "job-wait"));
    pc.write("go", "");
    given(await turn);

    const heard = conversationOf(pc.model.received(SETTLED).at(-1));
    assert.match(heard, /No job was started.*"status":"succeeded"/s);
    assert.doesNotMatch(heard, /"status":"interrupted"/);
    assert.equal(pc.file("built"), "");
  },
};
