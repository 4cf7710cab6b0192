import type { Schedule, SchedulerCall } from "../../../../common/contract/schedules.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { needsYes } from "./confirmations.ts";
import { cut, errorOf, findIn, refuse, type Tool, withoutId } from "./tool-call.ts";

const NAME_CHARS = 60;
const PROMPT_CHARS = 200;
const SUMMARY_CHARS = 300;
/** A schedule needs the user when its last run has ended like this. */
const TROUBLES = ["missed", "needs-you", "failed", "interrupted"];
const ACTIONS = ["run", "pause", "resume"] as const;

export async function readSchedules() {
  const answer = await answerOf(window.zpScheduler.call({ op: "list" }));
  return answer.ok
    ? ({ ok: true, rows: answer.schedules.map(scheduleRow), schedules: answer.schedules } as const)
    : errorOf(answer, "Could not read the schedules.");
}

/** A schedule as Wren is told of it. */
function scheduleRow(schedule: Schedule) {
  const [last] = schedule.runs;
  const waitingForOk = schedule.awaitingOk === true;
  return {
    id: schedule.id,
    name: schedule.name || cut(schedule.prompt, NAME_CHARS),
    prompt: cut(schedule.prompt, PROMPT_CHARS),
    when: schedule.when,
    enabled: schedule.enabled !== false,
    waitingForOk,
    nextRun: schedule.nextAt ? localTime(schedule.nextAt) : "not again",
    lastRun: last
      ? {
          status: last.status,
          at: localTime(last.at || last.dueAt),
          summary: cut(last.summary || last.error || "", SUMMARY_CHARS),
        }
      : null,
    needsYou: waitingForOk || (last !== undefined && !last.seen && TROUBLES.includes(last.status)),
  };
}

export const schedules: Tool = async ({ text, args, talk, confirmations }) => {
  const read = await readSchedules();
  if (!read.ok) return read;
  const asked = text("action");
  if (asked === "list") return { ok: true, schedules: read.rows.map(withoutId) };
  const found = findIn(read.rows, text("schedule"), "schedule");
  if (!found.ok) return found;
  const { id, name, waitingForOk } = found.chat;
  const op = ACTIONS.find((action) => action === asked);
  if (!op) return refuse(`Unknown schedule action ${asked}.`);

  // The schedule was proposed by an agent, and its runs act with nobody watching. So the user has to agree.
  const needsOk = op !== "pause" && waitingForOk;
  if (needsOk && !confirmations.allows(op, id, args.confirmed === true, talk))
    return needsYes("An agent proposed this schedule. Tell the user what it does and ask for their OK.", {
      schedule: name,
      // The whole text, since its end counts as much as its beginning.
      prompt: read.schedules.find((one) => one.id === id)?.prompt,
      say: `${op === "run" ? "Run" : "Turn on"} ${name}? An agent proposed it.`,
    });
  const call: SchedulerCall = { op, id };
  const answer = await answerOf(window.zpScheduler.call(call));
  return answer.ok ? { ok: true, schedule: name, did: op } : errorOf(answer, `Could not ${op} it.`);
};

export function localTime(time: number): string {
  return time ? new Date(time).toLocaleString() : "";
}
