/** The Scheduler's two tabs: what needs the user, what is coming and what is over; and the history of all runs. */
import type { Schedule, ScheduleRun } from "../../../common/contract/schedules.ts";
import { h } from "../../design/elements.ts";
import type { IconName } from "../../design/icons.ts";
import { clockTime } from "../../shared/formats.ts";
import { modelLabel, projectName } from "./names.ts";
import {
  actionButton,
  actionIcon,
  actionSwitch,
  chip,
  joined,
  listRow,
  rowText,
  section,
  tile,
  whenIcon,
} from "./pieces.ts";
import {
  dayWord,
  durationText,
  inText,
  isFinished,
  isUnderWay,
  momentIn,
  nextText,
  statusWords,
  whenText,
} from "./words.ts";

type Status = ScheduleRun["status"];

/** The statuses of runs that need the user, as the main process counts them. */
const ATTENTION: Status[] = ["missed", "needs-you", "failed", "interrupted"];

export function scheduleLists(schedules: Schedule[]): HTMLElement[] {
  const waiting = [
    ...schedules.filter(({ awaitingOk }) => awaitingOk).map(proposalRow),
    ...attentionRows(schedules),
  ];
  const coming = schedules.filter((schedule) => !isFinished(schedule)).sort(byNextRun);
  const finished = schedules
    .filter(isFinished)
    .sort((one, other) => (other.runs[0]?.at ?? 0) - (one.runs[0]?.at ?? 0));
  // A schedule without a next time is running its only run, and can't be turned off.
  const on = coming.filter(({ enabled, nextAt }) => enabled || nextAt === null).length;
  const paused = coming.length - on;
  return [
    ...(waiting.length > 0 ? [section("Needs you", "", ...waiting)] : []),
    ...(coming.length > 0
      ? [section("Coming up", `${on} on${paused ? `, ${paused} paused` : ""}`, ...coming.map(comingRow))]
      : []),
    ...(finished.length > 0
      ? [section("Finished", "One-time schedules that have run", ...finished.map(finishedRow))]
      : []),
  ];
}

/** Schedules that won't run by themselves come last, the newest of them first. */
function byNextRun(one: Schedule, other: Schedule): number {
  const due = ({ enabled, nextAt }: Schedule) => (enabled && nextAt ? nextAt : Number.MAX_SAFE_INTEGER);
  return due(one) - due(other) || other.createdAt - one.createdAt;
}

function proposalRow(schedule: Schedule): HTMLElement {
  return listRow(
    schedule,
    "",
    tile("bell", true),
    rowText(
      schedule,
      `${schedule.name} is waiting for your OK`,
      "An agent made this schedule. It runs only after you turn it on.",
    ),
    actionButton("review", "Review", { schedule, kind: "primary" }),
  );
}

const TOLD: Partial<Record<Status, { icon: IconName; ending: string; line(run: ScheduleRun): string }>> = {
  "needs-you": {
    icon: "bell",
    ending: "is waiting for you",
    line({ asksUser, summary }) {
      if (asksUser) return "The agent goes on when you have answered its card.";
      return summary ? `The agent asked: “${summary}”` : "The agent asked a question.";
    },
  },
  failed: {
    icon: "warning",
    ending: "failed",
    line: ({ error }) => error || "Open its chat to see why.",
  },
  interrupted: {
    icon: "warning",
    ending: "was interrupted",
    line: ({ error }) => error || "Tamsel closed during this run.",
  },
};

/** The newest run of each schedule that needs the user and that they haven't looked at. */
function attentionRows(schedules: Schedule[]): HTMLElement[] {
  return schedules.flatMap((schedule) => {
    const run = schedule.runs.find(({ status, seen }) => !seen && ATTENTION.includes(status));
    const told = run && TOLD[run.status];
    if (!told) return [];
    const open = run.status === "needs-you" ? "Answer in chat" : "Open chat";
    return listRow(
      schedule,
      "",
      tile(told.icon, true),
      rowText(schedule, `${schedule.name} ${told.ending}`, told.line(run)),
      run.chatId !== "" && actionButton("open-run", open, { schedule, run }),
      !run.asksUser && actionIcon("seen", "x", "Dismiss", { schedule, run }),
    );
  });
}

function comingRow(schedule: Schedule): HTMLElement {
  const { name, enabled, runs, repoPath, template } = schedule;
  return listRow(
    schedule,
    enabled || isUnderWay(runs[0]) ? "" : "is-off",
    tile(whenIcon(schedule)),
    rowText(
      schedule,
      name,
      joined(whenText(schedule), projectName(repoPath), modelLabel(template.coderChoiceId)),
    ),
    h("div", { class: "scheduler-next" }, h("strong", {}, nextText(schedule)), stateOf(schedule)),
    schedule.nextAt !== null &&
      actionSwitch(
        "toggle",
        // The same in both states: "Pause Logs, switch, on" sounds as if it were paused.
        `Schedule ${name}`,
        enabled,
        schedule,
        enabled ? "Pause" : "Turn on",
      ),
    actionIcon("more", "more", `More for ${name}`, { schedule }),
  );
}

function stateOf({ enabled, awaitingOk, nextAt, waitingSince, when, runs }: Schedule): Node | string {
  const [last] = runs;
  if (last && isUnderWay(last)) return chip(last.status);
  if (awaitingOk) return h("span", { class: "t-badge t-badge--amber" }, "Needs your OK");
  if (!enabled) return nextAt === null ? "Done" : "Paused";
  if (waitingSince) return "Waiting for chat";
  if (when.frequency === "once" && nextAt) return inText(nextAt) || "Once";
  return last ? chip(last.status, last.status === "done" ? "last time" : "") : "";
}

function finishedRow(schedule: Schedule): HTMLElement {
  const { name, when, repoPath, template } = schedule;
  const run = schedule.runs[0];
  const ran = run ? `Ran ${momentIn(run.at, when.timezone)}` : "Did not run";
  return listRow(
    schedule,
    "",
    tile("clock"),
    rowText(schedule, name, joined(ran, projectName(repoPath), modelLabel(template.coderChoiceId))),
    run && chip(run.status),
    Boolean(run?.chatId) && actionButton("open-run", "Open", { schedule, run, kind: "plain" }),
    actionIcon("more", "more", `More for ${name}`, { schedule }),
  );
}

/** The runs of one schedule on its own page, or of all. */
export function runHistory(schedules: Schedule[], { isOwnPage = false } = {}): HTMLElement[] {
  const runs = schedules
    .flatMap((schedule) => schedule.runs.map((run) => ({ schedule, run })))
    .sort((one, other) => (other.run.at || 0) - (one.run.at || 0));
  if (runs.length === 0)
    return [h("p", { class: "t-group scheduler-none" }, noRuns(isOwnPage ? schedules[0] : undefined))];
  const days = Map.groupBy(runs, ({ schedule, run }) => dayWord(run.at, schedule.when.timezone));
  return [...days].map(([day, those]) =>
    section(day, "", ...those.map(({ schedule, run }) => runRow(schedule, run, isOwnPage))),
  );
}

function noRuns(schedule?: Schedule): string {
  if (schedule?.enabled && schedule.nextAt)
    return `No runs yet. The first one is ${momentIn(schedule.nextAt, schedule.when.timezone)}.`;
  return "No runs yet. A run shows here when its time comes, or when you press Run now.";
}

function runRow(schedule: Schedule, run: ScheduleRun, isOwnPage: boolean): HTMLElement {
  const { status, summary, error, at, chatId } = run;
  const said = summary || error || (status === "done" ? "Finished." : "");
  const button =
    status === "needs-you"
      ? actionButton("open-run", "Answer", { schedule, run, kind: "primary" })
      : actionButton("open-run", "Open", { schedule, run, kind: "plain" });
  const text = isOwnPage
    ? h("div", { class: "scheduler-text" }, said || statusWords(status).word)
    : rowText(schedule, schedule.name, said);
  return h(
    "div",
    { class: "scheduler-row is-run" },
    h("time", {}, clockTime(at, schedule.when.timezone)),
    text,
    chip(status),
    h("span", { class: "scheduler-took" }, durationText(run)),
    chatId !== "" && button,
  );
}
