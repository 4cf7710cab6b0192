/** What an agent may not run directly doesn't run as a job either. */
import { fieldsOf, parseJson } from "../../common/rules/loose-json.ts";
import { actionOn, JOB_RULES } from "../../common/rules/rights/command-rules.ts";
import { shellCommands } from "../../common/rules/rights/shell-commands.ts";
import type { Environment } from "../base/system.ts";
import type { JobRequest } from "./records/job-start.ts";

/** Words before a command that leave it what it is, as in `if ! CI=1 timeout -k 5 60 make` or `xargs -I {} make`. */
const FRAME =
  /^(?:!|\{\}?|if|elif|while|until|then|else|do|time|timeout|nohup|nice|stdbuf|setsid|exec|xargs|env|\w+=.*|-.*|\d+[smh]?)$/s;
/** `bash -c` and the line that it runs. */
const INNER_LINE = /^\S*sh .*?-\w*c (.+)/s;
/** Where a command ends. In `2>&1` and behind a backslash, the same signs end none. */
const COMMAND_END = /[;|()`]|(?<!>)&|(?<!\\)\n/;

/** Throws a sentence for the agent, unless it may run each command of the job directly. */
export function checkCommands({ command = "", verify = "" }: JobRequest, env: Environment): void {
  const rules = fieldsOf(parseJson(env[JOB_RULES] ?? ""));
  // If the rules ask about `tamsel-job` itself, the user has seen the whole job.
  const wasAsked = actionOn("tamsel-job start", rules) === "ask";
  for (const each of [command, verify].flatMap(commandsIn)) {
    const action = actionOn(each, rules);
    if (action === "deny")
      throw new Error(`The user's or the project's permission rules deny "${each}", also as a job.`);
    if (action === "ask" && !wasAsked)
      throw new Error(
        `The user has to be asked about "${each}", so run it directly, without tamsel-job, and with a long enough timeout.`,
      );
  }
}

function commandsIn(line: string): string[] {
  // In a line that can't be read, rather too much counts as a command than too little.
  const commands =
    shellCommands(line)?.map(({ words }) => words) ??
    line.split(COMMAND_END).map((piece) => piece.match(/[^\s"'\\<>]+/g) ?? []);
  return commands.flatMap((words) => {
    const start = words.findIndex((word) => !FRAME.test(word));
    const command = words.slice(Math.max(start, 0)).join(" ");
    const [, inner] = INNER_LINE.exec(command) ?? [];
    return inner ? [command, ...commandsIn(inner)] : command || [];
  });
}
