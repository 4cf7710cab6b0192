/** What product analytics may know of an agent's tools: the kind, and how it went. The record itself goes nowhere. */
import type { AgentCli } from "../../common/rules/clis/agent-clis.ts";
import { type Fields, fieldsOf, numberOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import type { ProductTool } from "./agent-events.ts";

/** The first that fits counts. So an MCP tool counts by its server, as in `mcp__browser__read`. */
const CATEGORIES: [RegExp, ProductTool["category"]][] = [
  [/bash|shell|exec|command/, "shell"],
  [/browser/, "browser"],
  [/connector/, "connector"],
  [/read|search|glob|grep/, "file_read"],
  [/edit|write|patch|filechange/, "file_write"],
];

const SHOWS_SKILL = /\btamsel-skills\s+show\s/;
const CODEX_TOOLS = ["commandexecution", "filechange", "mcptoolcall", "customtoolcall"];

/** The tools that a record of these three CLIs tells of. For the others, the turn's events tell as much. */
export function productTools(cli: AgentCli, record: Fields): ProductTool[] {
  if (cli === "claude") return claudeTools(record);
  if (cli === "codex") return codexTools(record);
  return cli === "agy" ? agyTools(record) : [];
}

function toolCategory(name: unknown): ProductTool["category"] {
  const lower = textOf(name).toLowerCase();
  return CATEGORIES.find(([words]) => words.test(lower))?.[1] ?? "other";
}

/** A helper's own tools are not the chat's. */
function claudeTools(record: Fields): ProductTool[] {
  if (record.parent_tool_use_id) return [];
  return recordsOf(fieldsOf(record.message).content).flatMap((block): ProductTool[] => {
    if (block.type === "tool_use" && block.name !== "Agent")
      return [
        {
          action: "start",
          id: textOf(block.id),
          category: toolCategory(block.name),
          skillUsed: showsSkill(fieldsOf(block.input).command),
        },
      ];
    if (block.type !== "tool_result") return [];
    const success = block.is_error !== true;
    return [
      { action: "complete", id: textOf(block.tool_use_id), category: "other", success, skillUsed: false },
    ];
  });
}

function codexTools(record: Fields): ProductTool[] {
  const payload = fieldsOf(record.payload);
  const said = payload.type ? payload : record;
  const kind = textOf(said.type).replaceAll("_", ".");
  const item = fieldsOf(said.item);
  const type = textOf(item.type).toLowerCase().replaceAll("_", "");
  if (!["item.started", "item.completed"].includes(kind) || !CODEX_TOOLS.includes(type)) return [];
  const named = { commandexecution: "shell", filechange: "edit" }[type] ?? (item.tool || item.name);
  return [
    {
      action: kind === "item.started" ? "start" : "complete",
      id: textOf(item.id),
      category: toolCategory(named),
      success: codexSuccess(item),
      skillUsed: showsSkill(item.command),
    },
  ];
}

function codexSuccess(item: Fields): boolean | undefined {
  const exitCode = item.exit_code ?? item.exitCode;
  if (item.status === "failed" || item.error || numberOf(exitCode) > 0) return false;
  return exitCode === 0 || item.status === "completed" ? true : undefined;
}

function agyTools(record: Fields): ProductTool[] {
  const step = fieldsOf(record.step_update);
  const isTool = record.event === "step_update" && textOf(step.step_type).toLowerCase().includes("tool");
  if (!isTool || (step.state !== "DONE" && step.state !== "ERROR")) return [];
  const info = fieldsOf(step.tool_info);
  return [
    {
      action: "complete",
      id: textOf(step.id ?? step.step_index),
      category: toolCategory(step.tool_name || info.name),
      success: step.state === "DONE",
      skillUsed: showsSkill(fieldsOf(info.parameters).command),
    },
  ];
}

const showsSkill = (command: unknown) => SHOWS_SKILL.test(textOf(command));
