/** Grok tells of its helpers in notices of its own. The last one says whether Grok will report on it. */
import { type Fields, fieldsOf, listOf, numberOf, textOf } from "../../../../common/rules/loose-json.ts";
import { type Follow, refused, STOP_TIMEOUT_MS } from "../follower.ts";
import type { HelperEnding } from "../watched-helper.ts";

const NOTICE = /^(.*)\/session_notification$/;

const ACTIVITIES: [RegExp, string][] = [
  [/terminal|command|shell|bash/i, "Running a command"],
  [/read|view|open/i, "Reading files"],
  [/edit|write|create|patch/i, "Editing files"],
  [/search|grep|find|glob/i, "Searching"],
  [/web|fetch|browse/i, "Browsing the web"],
];

export const followGrok: Follow = ({ table }) => {
  const sessions = new Set<string>();
  /** What Grok puts before the names of its own methods. */
  let prefix = "";

  return {
    read({ method, params }) {
      const notice = NOTICE.exec(textOf(method));
      const update = fieldsOf(fieldsOf(params).update);
      const id = textOf(update.subagent_id);
      if (!notice || !id) return;
      prefix = notice[1]!;
      const figures = { tokens: numberOf(update.tokens_used), durationMs: numberOf(update.duration_ms) };
      if (update.sessionUpdate === "subagent_spawned") {
        if (update.child_session_id) sessions.add(textOf(update.child_session_id));
        table.start(id, { name: textOf(update.description || update.subagent_type) });
      } else if (update.sessionUpdate === "subagent_progress") {
        const activity = grokActivity(textOf(listOf(update.tools_used).at(-1)));
        table.progress(id, { ...figures, tools: numberOf(update.tool_call_count), activity });
      } else if (update.sessionUpdate === "subagent_finished" && table.isRunning(id)) {
        const status = endingOf(update);
        const reporter = update.will_wake === true ? "cli" : status === "completed" ? "app" : "none";
        const answer = textOf(update.output || update.error);
        table.end(id, status, { ...figures, tools: numberOf(update.tool_calls), answer, reporter });
      }
    },

    claims: ({ params }) => sessions.has(textOf(fieldsOf(params).sessionId)),

    async stop({ taskId }, process) {
      if (!prefix) return refused("That agent has not started yet. Try again in a moment.");
      const params = { sessionId: process.sessionId, subagentId: taskId };
      return process.request({ method: `${prefix}/subagent/cancel`, params }, STOP_TIMEOUT_MS);
    },
  };
};

function endingOf({ status }: Fields): HelperEnding {
  if (status === "completed") return "completed";
  return /cancel/i.test(textOf(status)) ? "stopped" : "failed";
}

function grokActivity(tool: string): string {
  const known = ACTIVITIES.find(([pattern]) => pattern.test(tool))?.[1];
  return known ?? (tool && `Using ${tool.replaceAll("_", " ")}`);
}
