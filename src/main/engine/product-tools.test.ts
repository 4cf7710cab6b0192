import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentCli } from "../../common/rules/clis/agent-clis.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import { productTools } from "./product-tools.ts";

const said = (...content: Fields[]) => ({ message: { content } });
const codex = (type: string, item: Fields) => ({
  type,
  item: { id: "1", type: "command_execution", ...item },
});

test("a CLI's record tells a tool's kind and outcome, and nothing else", () => {
  const cases: [cli: AgentCli, record: Fields, told: unknown[][]][] = [
    [
      "claude",
      said(
        { type: "tool_use", id: "1", name: "Bash", input: { command: "tamsel-skills show pdf" } },
        { type: "tool_use", id: "2", name: "mcp__browser__read" },
        { type: "tool_use", id: "3", name: "Agent" },
        { type: "tool_result", tool_use_id: "1", is_error: true },
      ),
      [
        ["start", "shell", undefined, true],
        ["start", "browser", undefined, false],
        ["complete", "other", false, false],
      ],
    ],
    ["claude", { parent_tool_use_id: "x", ...said({ type: "tool_use", id: "1", name: "Bash" }) }, []],
    ["codex", codex("item.started", { status: "in_progress" }), [["start", "shell", undefined, false]]],
    ["codex", codex("item_completed", { exit_code: 2 }), [["complete", "shell", false, false]]],
    ["codex", codex("item.completed", { type: "reasoning" }), []],
    [
      "agy",
      { event: "step_update", step_update: { step_type: "tool", state: "DONE", tool_name: "grep_search" } },
      [["complete", "file_read", true, false]],
    ],
    ["kimi", said({ type: "tool_use", id: "1", name: "Bash" }), []],
  ];
  for (const [cli, record, told] of cases)
    assert.deepEqual(
      productTools(cli, record).map(({ action, category, success, skillUsed }) => [
        action,
        category,
        success,
        skillUsed,
      ]),
      told,
    );
});
