/** What `tamsel-schedule` does with the words an agent typed. Whatever goes wrong is thrown as the one message it prints. */

import { computerWord } from "../../common/rules/computer-word.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { askAsChat, type CallResult, OUTSIDE_SANDBOX } from "../base/sockets/socket-client.ts";

const MAX_REQUEST_BYTES = 30 * 1024;
const LIMITS = { timeoutMs: 30_000, maxAnswerChars: 2_000_000 };
const FLAGS = ["prompt", "name", "at", "in", "every", "time", "weekday", "timezone", "missed"];

const computer = computerWord(process.platform);
const USAGE = `tamsel-schedule add --prompt "<what to do>" --at "YYYY-MM-DD HH:MM" | --in 90m|2h|1d [--name "<short name>"] [--this-chat]
tamsel-schedule add --prompt "<what to do>" --every daily|weekdays|weekly --time HH:MM [--weekday monday] [--name "<short name>"] [--this-chat]
  Optional on add: --timezone Area/City (default: this ${computer}).
  --this-chat continues this chat at that time; without it the schedule keeps its own chat for every run.
tamsel-schedule list
tamsel-schedule pause|resume|remove <id>`;
const GUIDE = `
How to schedule well:
  --at takes this ${computer}'s local time. Run date first if you need today's date.
  The prompt must stand on its own: the schedule starts in its own chat, then reuses it for later runs.
  Add --this-chat only when the later work must continue this conversation.
  list shows this project's schedules; pause, resume and remove work on the ones made in this chat.
  A new schedule stays off until the user presses Turn on, on the card Tamsel shows under your answer.
  Say the time in plain words and ask them to turn it on.
  Tamsel runs it while the ${computer} is awake and Tamsel is open.`;

const PROBLEMS: Record<Extract<CallResult, { ok: false }>["problem"], string> = {
  unreachable: "Cannot reach Tamsel. The app must be running.",
  sandboxed: OUTSIDE_SANDBOX,
  timeout: "Tamsel did not answer. Nothing was changed.",
  "too-large": "Tamsel returned an invalid answer.",
  "not-json": "Tamsel returned an invalid answer.",
  "no-answer": "Tamsel closed the request before replying.",
};

export async function runScheduleCommand(words: string[]): Promise<string> {
  const [action = "help", ...rest] = words;
  if (["help", "--help", "-h"].includes(action)) return `${USAGE}\n${GUIDE}`;
  const args = argumentsOf(action, rest);
  if (!process.env.TAMSEL_SCHEDULE_SOCK || !process.env.TAMSEL_SCHEDULE_KEY)
    throw new Error("tamsel-schedule only works inside a Tamsel chat.");
  if (Buffer.byteLength(JSON.stringify(args)) > MAX_REQUEST_BYTES)
    throw new Error("The instruction is too long. Keep it under 8,000 characters.");
  const asked = await askAsChat("TAMSEL_SCHEDULE", { action, args }, LIMITS);
  if (!asked.ok) throw new Error(PROBLEMS[asked.problem]);
  const answer = fieldsOf(asked.answer);
  if (answer.ok !== true) throw new Error(textOf(answer.error) || "The schedule was not changed.");
  return wordsOf(action, answer);
}

function argumentsOf(action: string, rest: string[]): Fields {
  if (action === "list") {
    if (rest.length > 0) throw new Error("list takes no arguments.");
    return {};
  }
  if (["pause", "resume", "remove"].includes(action)) {
    if (rest.length !== 1 || !rest[0]) throw new Error(`Use: tamsel-schedule ${action} <id>`);
    return { id: rest[0] };
  }
  if (action !== "add") throw new Error(USAGE);
  return addArguments(rest);
}

function addArguments(rest: string[]): Fields {
  const args: Record<string, unknown> = {};
  const words = [...rest];
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const flag = word.replace(/^--/, "");
    if (word === "--this-chat") args.thisChat = true;
    else if (word !== flag && FLAGS.includes(flag) && words.length > 0) args[flag] = words.shift();
    else throw new Error(`Unknown or incomplete option ${word}.\n${USAGE}`);
  }
  if (!textOf(args.prompt).trim())
    throw new Error("Give --prompt with what the agent should do at that time.");
  return args;
}

const DONE: Record<string, string> = { pause: "Paused", resume: "Resumed", remove: "Removed" };

function wordsOf(action: string, answer: Fields): string {
  if (action === "list") {
    const rows = recordsOf(answer.schedules).map(
      ({ id, name, when, nextRun, output }) =>
        `${id}  ${name}  |  ${when}  |  next: ${nextRun}  |  ${output}`,
    );
    return rows.join("\n") || "No schedules in this project.";
  }
  if (action !== "add") return `${DONE[action]} ${answer.id}.`;
  const { id, name, when, nextRun, output, connectors } = fieldsOf(answer.schedule);
  return `Scheduled "${name}": ${when}. Next run: ${nextRun}. Results go to ${output}. Uses ${connectors}. It does not run until the user presses Turn on, on the card Tamsel shows under your answer, so ask them to. Id, for tamsel-schedule pause or remove only (do not show it to the user): ${id}`;
}
