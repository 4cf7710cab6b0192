/** Claude's plan mode runs what the user's rules, or the service, find harmless. So a Planner's commands are answered here. */
import type { ClaudeReply } from "../../../common/rules/approvals/approval-claude.ts";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { KeptTurn } from "../turn/kept-turn.ts";
import { asksToUseTool } from "./claude-protocol.ts";

const ONLY_READING: ClaudeReply = {
  behavior: "deny",
  message:
    "This chat is in Planner, where only reading commands run: git diff, log, show, status, blame, branch, tag and the like, and cat, head, tail, wc, grep, ls, sort, uniq and cut, joined by pipes, && and ;. There are no redirections, substitutions or other programs. Every line starts in the folder of the chat.",
};

/** Also between two turns, when a subagent in the background asks. */
export function answerPlannersCommands(entry: KeptProcess, { settings }: TurnSetup): void {
  const { readingCommand } = settings;
  if (!readingCommand || !accessOf(settings).planning) return;
  entry.answers = (record: Fields) => {
    const { tool_name: tool, input } = fieldsOf(record.request);
    if (!asksToUseTool(record) || tool !== "Bash") return false;
    const { command, description, timeout } = fieldsOf(input);
    void readingCommand(textOf(command))
      .catch(() => undefined)
      .then((line) => {
        // They know a chat that only reads by its turn, and this may be a subagent that has outlived that.
        const isOver = line?.includes("'tamsel-") && !(entry.holder instanceof KeptTurn);
        const updatedInput = { command: line, description, timeout };
        entry.respond(record, line && !isOver ? { behavior: "allow", updatedInput } : ONLY_READING);
      });
    return true;
  };
}
