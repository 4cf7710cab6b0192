/** Cursor waits for its helpers within the turn, and reports on them itself. Each works in a session of its own. */
import { fieldsOf, textOf } from "../../../../common/rules/loose-json.ts";
import type { Follow } from "../follower.ts";
import type { HelperEnding } from "../watched-helper.ts";

const ANSWER_CHARS = 6000;

const ENDINGS: Record<string, HelperEnding> = {
  completed: "completed",
  failed: "failed",
  disconnected: "failed",
  cancelled: "stopped",
};

export const followCursor: Follow = ({ table }) => ({
  read({ method, params: given }) {
    if (method !== "session/update") return;
    const params = fieldsOf(given);
    const update = fieldsOf(params.update);
    const session = textOf(params.sessionId);
    const helper = textOf(update.subagentSessionId);
    switch (update.sessionUpdate) {
      case "subagent_spawned":
        table.start(helper, {
          toolUseId: textOf(fieldsOf(fieldsOf(update._meta).cursor).toolCallId),
          name: textOf(update.task || update.name) || "Cursor helper",
          foreground: true,
        });
        break;
      case "subagent_state_update": {
        const ending = ENDINGS[textOf(update.state)];
        const answer = table.helpers.get(helper)?.answer;
        if (ending && table.isRunning(helper)) table.end(helper, ending, { answer, reporter: "none" });
        break;
      }
      case "tool_call":
      case "tool_call_update":
        table.progress(session, { activity: textOf(update.title || update.kind) || "Working" });
        break;
      case "agent_message_chunk": {
        const said = (table.helpers.get(session)?.answer ?? "") + textOf(fieldsOf(update.content).text);
        table.say(session, said.slice(-ANSWER_CHARS));
        break;
      }
    }
  },

  claims: ({ params }) => table.helpers.has(textOf(fieldsOf(params).sessionId)),

  cannotStop:
    "Stop the Cursor chat to stop its helpers. Cursor does not support stopping one helper separately.",
});
