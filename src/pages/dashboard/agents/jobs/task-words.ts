import { plural, type TaskItem } from "./task-rules.ts";

const DAY_MS = 24 * 60 * 60_000;
const ENDINGS: Partial<Record<TaskItem["status"], string>> = {
  cancelled: "Stopped",
  stopped: "Stopped",
  succeeded: "Finished",
  completed: "Finished",
  timed_out: "Stopped at time limit",
  interrupted: "Tamsel lost track of it",
  stalled: "Stopped: it looked stuck",
  verification_failed: "Its check failed",
  lost: "Stopped when its agent's process ended",
};

export function statusLine(item: TaskItem, now: number): string {
  if (item.running)
    return item.status === "starting" ? "Starting" : `Running for ${durationLabel(now - item.startedAt)}`;
  return item.endedAt ? `${ending(item)} · ${durationLabel(now - item.endedAt)} ago` : ending(item);
}

export function durationLabel(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds} s`;
  return [minutes >= 60 && `${Math.floor(minutes / 60)} h`, minutes % 60 && `${minutes % 60} min`]
    .filter(Boolean)
    .join(" ");
}

/** The count always says what it covers: cached input can dwarf new work. */
export function tokensLabel(count: number, basis: string): string {
  if (count < 1000) return plural(Math.round(count), `${basis} token`);
  const [figure, unit] = count < 1e6 ? [count / 1000, "k"] : [count / 1e6, "M"];
  return `${Number(figure.toFixed(unit === "k" && figure >= 100 ? 0 : 1))}${unit} ${basis} tokens`;
}

function ending(item: TaskItem): string {
  const ranOutADay =
    item.kind === "background" && item.status === "timed_out" && item.endedAt - item.startedAt >= DAY_MS;
  if (ranOutADay) return "Stopped after 24 hours";
  const code = item.kind !== "agent" && item.exitCode !== null ? ` (exit code ${item.exitCode})` : "";
  return ENDINGS[item.status] ?? `Failed${code}`;
}
