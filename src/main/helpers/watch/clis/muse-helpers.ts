/**
 * Muse tells of a helper when it starts and when it finishes, so there are no steps to show. It reports on one in a
 * turn that no chat shows.
 */

import { shortName } from "../../../../common/rules/helpers/task-label.ts";
import { type Fields, fieldsOf, numberOf, recordsOf, textOf } from "../../../../common/rules/loose-json.ts";
import type { Follow } from "../follower.ts";
import type { HelperEnding } from "../watched-helper.ts";

const ASKED_TO_CHARS = 2000;
const CUT_SHORT = /cancel|stop|interrupt/i;

export const followMuse: Follow = ({ table }) => {
  /** The helpers' names, by the run of the workflow that began each. */
  const names = new Map<string, string>();

  function readWorkflow({ workflowRunId, entryId, status, children }: Fields): void {
    if (workflowRunId && entryId) names.set(textOf(workflowRunId), textOf(entryId));
    if (status !== "completed" && status !== "failed") return;
    for (const { childId, terminal, durationMs } of recordsOf(children)) {
      const id = textOf(childId);
      if (terminal && table.isRunning(id))
        table.end(id, museEnding(terminal), { durationMs: numberOf(durationMs), reporter: "none" });
    }
  }

  function readHelper(item: Fields): void {
    const id = textOf(item.subagentId || item.itemId);
    const { inputTokens, outputTokens } = fieldsOf(item.usage);
    const figures = {
      tokens: numberOf(inputTokens) + numberOf(outputTokens),
      durationMs: numberOf(item.durationMs),
    };
    const askedTo = textOf(item.objective).trim().slice(0, ASKED_TO_CHARS);
    if (!table.helpers.has(id))
      table.start(id, { name: names.get(textOf(item.workflowRunId)) ?? shortName(askedTo), askedTo });

    const control = textOf(item.controlStatus);
    const status = textOf(item.status);
    const isDone = control === "resultReady" || status === "completed";
    const isOver = isDone || status === "failed" || status === "cancelled" || /fail/i.test(control);
    if (!isOver && !CUT_SHORT.test(control)) {
      table.progress(id, figures);
    } else if (table.isRunning(id)) {
      const { text, summary } = fieldsOf(item.result);
      const ending = isDone ? "completed" : museEnding(control || status);
      table.end(id, ending, { ...figures, answer: textOf(text || summary), reporter: "none" });
    }
  }

  return {
    read({ method, params }) {
      if (!/^item\/(started|updated|completed)$/.test(textOf(method))) return;
      const item = fieldsOf(fieldsOf(params).item);
      if (item.kind === "workflow") readWorkflow(item);
      if (item.kind === "subagent") readHelper(item);
    },
    cannotStop: "Tamsel cannot stop a single helper of Muse Code yet.",
  };
};

function museEnding(word: unknown): HelperEnding {
  if (/^complete/i.test(textOf(word))) return "completed";
  return CUT_SHORT.test(textOf(word)) ? "stopped" : "failed";
}
