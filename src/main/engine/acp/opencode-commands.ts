/**
 * OpenCode runs the shell lines in a command's text where it was started, and that is the home folder. So each is told to go
 * to the chat's folder first. And a command may have a subagent do its work, whose requests never reach the app. Where
 * something is asked, the work is done in the chat itself.
 */
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Os } from "../../../platform/desktop.ts";
import { shellQuote } from "../../clis/launch/index.ts";

const SHELL_LINE = /!`([^`]+)`/g;
const ALONE = { subtask: false };
/** OpenCode's own tells nobody its text, and always starts a subagent. */
const REVIEW = {
  ...ALONE,
  template:
    "Review these changes, or the uncommitted ones where none are named: $ARGUMENTS\nRead what they touch. Name each fault with its place, the gravest first, and change nothing.",
};

/** What is to be laid over these commands, all that the user and the project have. */
export function commandsFrom(
  commands: Fields,
  { cwd, os, mayDelegate }: { cwd: string; os: Os; mayDelegate: boolean },
): Fields {
  const there = os === "win32" ? "" : `cd ${shellQuote(cwd)} && `;
  // Linux takes 128 KB for a variable and Windows some 32, and the rules stand there too. What is too long stays as it is.
  let room = (os === "win32" ? 16 : 80) * 1024;
  const changed = Object.entries(commands).flatMap(([name, command]) => {
    const { template, subtask } = fieldsOf(command);
    const text = textOf(template);
    const placed = text.replaceAll(SHELL_LINE, (_, line) => `!\`${there}${line}\``);
    const delegates = !mayDelegate && Boolean(subtask);
    if (placed === text && !delegates) return [];
    // OpenCode wants each with its text.
    const told = [name, { template: placed, ...(delegates && ALONE) }];
    const size = Buffer.byteLength(JSON.stringify(told));
    if (size > room) return [];
    room -= size;
    return [told];
  });
  return { ...(!mayDelegate && !commands.review && { review: REVIEW }), ...Object.fromEntries(changed) };
}
