/** Claude tells of each task by itself, and lists those in the background whenever the list changes. */
import {
  type Fields,
  fieldsOf,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../../../common/rules/loose-json.ts";
import { type Follow, STOP_TIMEOUT_MS } from "../follower.ts";
import type { HelperEnding } from "../watched-helper.ts";

const ENDINGS: readonly unknown[] = ["completed", "failed", "stopped"] satisfies HelperEnding[];

export const followClaude: Follow = ({ table, userStops }) => {
  let listed: Fields[] = [];
  /** The agents that Claude will rouse when what they left running has ended. */
  let resting: readonly unknown[] = [];

  /**
   * Brings the table in line with Claude's list. A command that Claude itself moved to the background shows
   * there first, and one that is gone from the list is never reported as ended.
   */
  function compareWithList(): void {
    for (const task of listed.filter(isMainShell)) {
      const id = textOf(task.task_id);
      const name = textOf(task.description);
      if (!table.helpers.has(id)) table.start(id, { kind: "shell", name });
      else if (table.helpers.get(id)?.name === "command") table.rename(id, name);
    }
    const ids = new Set(listed.map(({ task_id }) => textOf(task_id)));
    for (const { taskId, kind } of table.running)
      if (kind === "shell" && !ids.has(taskId)) table.end(taskId, "stopped", { reporter: "none" });
      else if (!ids.has(taskId) && !resting.includes(taskId) && !hasLeftWork(taskId)) table.endRest(taskId);
  }

  const hasLeftWork = (taskId: string) => listed.some(({ parent_task_id }) => parent_task_id === taskId);

  return {
    read(record) {
      if (record.type !== "system") return;
      const id = textOf(record.task_id);
      const name = textOf(record.description);
      const toolUseId = textOf(record.tool_use_id);
      const inBackground = record.is_backgrounded === true;
      switch (record.subtype) {
        case "background_tasks_changed":
          listed = recordsOf(record.tasks);
          resting = listOf(record.waiting_task_ids);
          compareWithList();
          break;
        case "task_started":
          if (isMainShell(record) && inBackground) table.start(id, { toolUseId, kind: "shell", name });
          else if (isMainAgent(record) && !record.owned_by_subagent)
            table.start(id, { toolUseId, name, foreground: !inBackground });
          break;
        case "task_progress":
          table.progress(id, { ...figuresIn(record), activity: name });
          break;
        case "task_notification": {
          const status = ENDINGS.includes(record.status) ? (record.status as HelperEnding) : "completed";
          const rests = status === "completed" && !table.helpers.get(id)?.foreground && hasLeftWork(id);
          table.end(id, status, {
            ...figuresIn(record),
            answer: textOf(record.summary),
            rests,
            reporter: "cli",
          });
          break;
        }
      }
    },

    lists: () => listed.length > 0,

    lost() {
      listed = [];
    },

    /** Marks the user's stop before the request, since Claude says "stopped" also of what it gave up on. */
    async stop({ taskId }, process) {
      userStops.markUserStop(taskId);
      const answer = await process.request({ subtype: "stop_task", task_id: taskId }, STOP_TIMEOUT_MS);
      if (!answer.ok) userStops.clearUserStop(taskId);
      return answer;
    },
  };
};

/**
 * Whether a turn may end while this work goes on: Claude reports on its own agents and commands later. Nothing would
 * report on anything else, such as a monitor. A task that is pending but no longer listed may be about to answer.
 */
export function releasable(tasks: readonly Fields[], pendingTaskIds: readonly string[]): boolean {
  const ids = tasks.map(({ task_id }) => textOf(task_id));
  return (
    tasks.some((task) => isMainAgent(task) || isMainShell(task)) &&
    tasks.every((task) => task.task_type === "local_agent" || isMainShell(task) || task.parent_task_id) &&
    pendingTaskIds.every((id) => ids.includes(id))
  );
}

function isMainAgent(task: Fields): boolean {
  return task.task_type === "local_agent" && !task.parent_task_id;
}

function isMainShell(task: Fields): boolean {
  return task.task_type === "local_bash" && !task.parent_task_id && !task.owned_by_subagent;
}

function figuresIn({ usage }: Fields) {
  const { total_tokens, tool_uses, duration_ms } = fieldsOf(usage);
  return {
    tokens: numberOf(total_tokens),
    tools: numberOf(tool_uses),
    durationMs: numberOf(duration_ms),
  };
}
