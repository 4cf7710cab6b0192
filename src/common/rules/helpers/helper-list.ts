/** What the list of a chat's helpers over its message box says. */
import type { HelperAgentView } from "../../contract/records/chat-work.ts";

const HIDE_AFTER_MS = 3000;

/** What the user has done with the list of one chat. */
export interface HelperListChoices {
  folded?: boolean;
  /** When the user last opened each helper. */
  openedAt: Record<string, number>;
  /** The finished helpers with which the list was closed. */
  closed: string[];
}

export interface HelperLine {
  id: string;
  messageId: string;
  name: string;
  state: "running" | "done" | "failed" | "stopped";
  /** The helper has answered, and the user has not looked since. */
  fresh: boolean;
  text: string;
  meta: string;
}

export interface HelperList {
  lines: HelperLine[];
  summary: string;
  /** All have ended and were read. */
  settled: boolean;
  folded: boolean;
  hidden: boolean;
}

export function helperListOf(
  views: readonly HelperAgentView[],
  { folded, openedAt, closed }: HelperListChoices,
  now: number,
): HelperList {
  const helpers = views
    .filter(({ shell }) => !shell)
    .toSorted((one, other) => one.startedAt - other.startedAt);
  const lines = helpers.map((helper) => lineOf(helper, openedAt[helper.id] ?? 0, now));
  const lastEnd = Math.max(0, ...helpers.map(({ endedAt }) => endedAt));
  const allEnded = helpers.every(({ running }) => !running) && now - lastEnd >= HIDE_AFTER_MS;
  const settled = lines.every(({ state, fresh }) => state !== "running" && !fresh);
  return {
    lines,
    summary: summaryOf(lines),
    settled,
    folded: folded ?? settled,
    hidden: lines.length === 0 || allEnded || (settled && lines.every(({ id }) => closed.includes(id))),
  };
}

function lineOf(helper: HelperAgentView, openedAt: number, now: number): HelperLine {
  const { id, messageId, status, running, startedAt, endedAt, tools, activity } = helper;
  const state = running ? "running" : (STATES[status] ?? "stopped");
  const fresh = state === "done" && endedAt > openedAt;
  const texts = {
    running: activity.trim() || "Starting",
    done: fresh ? "New reply" : "Done",
    failed: status === "lost" ? "Lost when its agent ended" : "Failed",
    stopped: "Stopped",
  };
  const clock = durationLabel((running ? now : endedAt || now) - (startedAt || now));
  const steps = tools > 0 ? ` · ${tools} ${tools === 1 ? "step" : "steps"}` : "";
  const name = helper.name.trim() || "Helper";
  return { id, messageId, name, state, fresh, text: texts[state], meta: clock + steps };
}

const STATES: Partial<Record<HelperAgentView["status"], HelperLine["state"]>> = {
  completed: "done",
  failed: "failed",
  lost: "failed",
};

function summaryOf(lines: HelperLine[]): string {
  return (["running", "done", "failed", "stopped"] as const)
    .map((state) => ({ state, count: lines.filter((line) => line.state === state).length }))
    .flatMap(({ state, count }) => (count > 0 ? `${count} ${state}` : []))
    .join(" · ");
}

/** Whole units only: "4s", "3m", "1h 5m". */
function durationLabel(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  return minutes % 60 ? `${Math.floor(minutes / 60)}h ${minutes % 60}m` : `${minutes / 60}h`;
}
