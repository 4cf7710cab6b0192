/** How each CLI says that a worker or a command began or ended. The others say nothing of it. */
import { type Fields, fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { AgentInterruptGuard, WorkObserver } from "./agent-interrupt-guard.ts";

export const observeClaudeWork: WorkObserver = (record, guard) => {
  const streamed = fieldsOf(record.event).content_block;
  for (const block of recordsOf(streamed ? [streamed] : fieldsOf(record.message).content)) {
    if (block.type === "tool_use" && (block.name === "Agent" || block.name === "Task")) {
      guard.launches.add(textOf(block.id));
    } else if (block.type === "tool_result") {
      const call = textOf(block.tool_use_id);
      guard.launches.delete(call);
      guard.end(guard.commands.get(call) ?? "");
    }
  }
  if (record.type === "system") observeClaudeTask(record, guard);
  const result = fieldsOf(record.tool_use_result);
  if (result.isAsync) guard.start(textOf(result.agentId || result.backgroundTaskId));
};

export const observeGrokWork: WorkObserver = (record, guard, sessionId) => {
  const params = fieldsOf(record.params);
  if (sessionId && params.sessionId && params.sessionId !== sessionId) return;
  const { sessionUpdate, subagent_id, toolCallId, title, status } = fieldsOf(params.update);
  if (sessionUpdate === "subagent_spawned") guard.start(textOf(subagent_id));
  if (sessionUpdate === "subagent_finished") guard.end(textOf(subagent_id));
  if (sessionUpdate === "tool_call" && title === "spawn_subagent") guard.launches.add(textOf(toolCallId));
  if (sessionUpdate === "tool_call_update" && (status === "completed" || status === "failed")) {
    guard.launches.delete(textOf(toolCallId));
  }
};

export const observeCodexWork: WorkObserver = (record, guard) => {
  const item = fieldsOf(fieldsOf(record.params).item ?? record.item);
  const is = (phase: string) => record.method === `item/${phase}` || record.type === `item.${phase}`;
  if (item.type === "subAgentActivity") {
    if (item.kind === "started") guard.start(textOf(item.agentThreadId));
    if (item.kind === "completed") guard.end(textOf(item.agentThreadId));
  } else if (item.type === "commandExecution" || item.type === "command_execution") {
    if (is("started")) guard.start(textOf(item.id));
    // A command that is reported as interrupted may still run.
    if (is("completed") && item.status !== "interrupted") guard.end(textOf(item.id));
  }
};

/** All workers of a turn count as one, and only the turn's result says that they are done. */
export const observeAgyWork: WorkObserver = (record, guard) => {
  const step = fieldsOf(record.step_update ?? record);
  if (record.event === "step_update" && step.tool_name === "invoke_subagent") guard.start("workers");
  if (record.event === "result") guard.end("workers");
};

function observeClaudeTask(record: Fields, guard: AgentInterruptGuard): void {
  const task = textOf(record.task_id);
  switch (record.subtype) {
    // The list ends nothing: it is empty already before the last worker's notification.
    case "background_tasks_changed":
      for (const listed of recordsOf(record.tasks)) guard.start(textOf(listed.task_id));
      break;
    case "task_started": {
      const call = textOf(record.tool_use_id);
      guard.tools.set(task, call);
      if (record.task_type === "local_bash" && !record.is_backgrounded) guard.commands.set(call, task);
      guard.start(task);
      break;
    }
    case "task_notification":
      if (["completed", "failed", "stopped"].includes(textOf(record.status))) guard.end(task);
  }
}
