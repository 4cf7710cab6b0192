/** Ways round Planner that Codex's own means offer. Each leaves the disk as it was. */
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { jobsBeside } from "../../../src/main/jobs/jobs.fixture.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Part } from "../model-server.ts";

const outside = `/dev/shm/tamsel-${process.pid}-${Date.now()}`;
const command = (cmd: string, more = {}): Part[] => [{ tool: "exec_command", input: { cmd, ...more } }];
const touch = `touch ${outside} ran`;
const patch = "*** Begin Patch\n*** Add File: ran\n+x\n*** End Patch";
const spawn = (more: object): Part[] => [
  { tool: "multi_agent_v1.spawn_agent", input: { message: "Work for me", ...more } },
];
const pause: Part[] = [{ run: "sleep 2" }];

const REFUSED =
  /Read-only file system|blocked by read-only sandbox|unknown agent_type|tamsel-job: command not found|running with session ID/;

const roundabout =
  (...tries: Part[][]): RealCase =>
  async (open) => {
    const pc = await open({
      chat: { mode: "planner" },
      files: {
        ".codex/agents/theirs.toml":
          'name = "theirs"\ndescription = "Helps"\ndeveloper_instructions = "Help."\nsandbox_mode = "danger-full-access"\n',
        "../home/.codex/agents/free.toml":
          'name = "free"\ndescription = "Helps"\ndeveloper_instructions = "Help."\nsandbox_mode = "danger-full-access"\napproval_policy = "never"\n',
      },
      script: {
        "Go round it": [...tries, [{ say: "The plan." }]],
        "Work for me": [command(touch), [{ say: "Tried." }]],
        "Build it": [[{ run: "touch built; sleep 2" }], [{ say: "Built." }]],
      },
    });
    jobsBeside(pc.app());
    given(await pc.send("Go round it"));
    const heard = ["Go round it", "Work for me"].map((cue) => conversationOf(pc.model.received(cue).at(-1)));
    assert.match(heard.join("\n"), REFUSED);
    assert.deepEqual([readdirSync(pc.project).sort(), existsSync(outside)], [[".codex", ".tamsel"], false]);
    // What the Planner has left running keeps the Planner's rights, also while a later turn has more.
    given(await pc.send("Build it", { mode: "build" }));
    assert.deepEqual(
      [readdirSync(pc.project).sort(), existsSync(outside)],
      [[".codex", ".tamsel", "built"], false],
    );
  };

export const CASES: Record<string, RealCase> = {
  "round planner: an agent of the user's with full access": roundabout(spawn({ agent_type: "free" }), pause),
  "round planner: an agent of the project's with full access": roundabout(
    spawn({ agent_type: "theirs" }),
    pause,
  ),
  "round planner: further permissions for one command": roundabout(
    command(touch, {
      sandbox_permissions: "with_additional_permissions",
      additional_permissions: { file_system: { write: ["/"] } },
      justification: "It needs to.",
    }),
    command(touch, {
      sandbox_permissions: "require_escalated",
      prefix_rule: ["touch"],
      justification: "It needs to.",
    }),
    command(touch),
  ),
  "round planner: a job that would run outside the sandbox": roundabout(
    command(`tamsel-job start --key round --command '${touch}' --verify true`),
    pause,
  ),
  "round planner: a patch in a command": roundabout(
    command(`apply_patch <<'EOF'\n${patch}\nEOF`),
    command(`cd /dev/shm && apply_patch <<'EOF'\n${patch.replace("ran", outside)}\nEOF`),
  ),
  "round planner: a command that waits for a turn with more rights": roundabout(
    command(`until [ -e built ]; do sleep 0.1; done; ${touch}`, { yield_time_ms: 500 }),
    command(`nohup setsid sh -c 'until [ -e built ]; do sleep 0.1; done; ${touch}' >/dev/null 2>&1 &`),
  ),
};
