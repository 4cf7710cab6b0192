import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import { CLI_ENGINES } from "../cli-engines.ts";
import { says } from "../engine.fixture.ts";
import { AgentInterruptGuard } from "./agent-interrupt-guard.ts";

const block = (content: object) => ({ message: { content: [content] } });
const launch = { type: "tool_use", name: "Task", id: "call" };
const answered = block({ type: "tool_result", tool_use_id: "call" });
const shell = { task_type: "local_bash", tool_use_id: "call" };
const command = (method: string, status = "") => ({
  method,
  params: { item: { type: "commandExecution", id: "c", status } },
});
const grok = (sessionUpdate: string, sessionId = "own") => ({
  params: { sessionId, update: { sessionUpdate, subagent_id: "w" } },
});
const invoked = { event: "step_update", step_update: { tool_name: "invoke_subagent", state: "DONE" } };

/** "#" for each record after which a stop would harm work. */
const CASES: [AgentCli, Fields[], string][] = [
  ["claude", [{ event: { content_block: launch } }, block(launch), answered], "##-"],
  ["claude", [says.started("a"), says.listed([]), says.ended("a"), says.listed(["a"])], "##--"],
  ["claude", [says.started("a", shell), answered], "#-"],
  ["claude", [says.started("a", { ...shell, is_backgrounded: true }), answered], "##"],
  [
    "claude",
    [block(launch), { ...answered, tool_use_result: { isAsync: true, agentId: "a" } }, says.ended("a")],
    "##-",
  ],
  [
    "codex",
    [command("item/started"), command("item/completed", "interrupted"), command("item/completed")],
    "##-",
  ],
  ["grok", [grok("subagent_spawned", "other"), grok("subagent_spawned"), grok("subagent_finished")], "-#-"],
  ["agy", [invoked, invoked, { event: "result" }], "##-"],
  ["kimi", [says.started("a")], "-"],
];

test("a stop is held back exactly while workers or commands run", () => {
  for (const [cli, records, expected] of CASES) {
    const guard = new AgentInterruptGuard(CLI_ENGINES[cli].observeWork);
    const seen = records.map((record) => {
      guard.observe(record, { sessionId: "own" });
      return guard.blocked ? "#" : "-";
    });
    assert.equal(seen.join(""), expected, JSON.stringify(records));
  }
});
