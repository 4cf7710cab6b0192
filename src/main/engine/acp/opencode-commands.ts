/**
 * Adapts the commands that the user and the project have for OpenCode. It runs the shell lines in a command's
 * text in the home folder, where it was started, so each line goes to the chat's folder first. And a command
 * may have a subagent do its work, whose requests never reach the app. Where something is asked, the chat
 * itself does that work.
 */
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Os } from "../../../platform/desktop.ts";
import { shellQuote } from "../../clis/launch/index.ts";

const SHELL_LINE = /!`([^`]+)`/g;
const ALONE = { subtask: false };
/** Replaces OpenCode's own `review`, which always starts a subagent, and whose text OpenCode doesn't tell. */
const REVIEW = {
  ...ALONE,
  template:
    "Review these changes, or the uncommitted ones where none are named: $ARGUMENTS\nRead what they touch. Name each fault with its place, the gravest first, and change nothing.",
};

/** The settings to be laid over these commands, which are all that the user and the project have. */
export function commandsFrom(
  commands: Fields,
  { cwd, os, mayDelegate }: { cwd: string; os: Os; mayDelegate: boolean },
): Fields {
  const there = os === "win32" ? "" : `cd ${shellQuote(cwd)} && `;
  // Linux takes 128 KB for a variable and Windows some 32, and the rules are in this one too. A command for
  // which there is no room stays as it is.
  let room = (os === "win32" ? 16 : 80) * 1024;
  const changed = Object.entries(commands).flatMap(([name, command]) => {
    const { template, subtask } = fieldsOf(command);
    const text = textOf(template);
    const placed = text.replaceAll(SHELL_LINE, (_, line) => `!\`${there}${line}\``);
    const delegates = !mayDelegate && Boolean(subtask);
    if (placed === text && !delegates) return [];
    // OpenCode wants each command with its text.
    const told = [name, { template: placed, ...(delegates && ALONE) }];
    const size = Buffer.byteLength(JSON.stringify(told));
    if (size > room) return [];
    room -= size;
    return [told];
  });
  return { ...(!mayDelegate && !commands.review && { review: REVIEW }), ...Object.fromEntries(changed) };
}
