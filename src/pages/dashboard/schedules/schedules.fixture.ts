/** The Scheduler screen on a main process that keeps a list of schedules. */
import { bridge } from "../../../../test/pages/agents/view.ts";
import type {
  Schedule,
  ScheduleInput,
  ScheduleRun,
  SchedulerCall,
} from "../../../common/contract/schedules.ts";
import { resetOwnStates } from "../agents/model/own-state.ts";
import { state } from "../agents/model/state.ts";
import { openDashboard } from "../settings/settings.fixture.ts";
import { followSchedules, refreshSchedules } from "./schedules.ts";

export const HOUR = 3_600_000;
const zone = Intl.DateTimeFormat().resolvedOptions().timeZone;

export const schedule = (id: string, more: Partial<Schedule> = {}): Schedule => ({
  id,
  name: id,
  prompt: `Do ${id}.`,
  repoPath: "/home/ada/shop",
  missed: "catch-up",
  notify: true,
  when: { frequency: "daily", time: "09:00", timezone: zone, weekday: 0 },
  target: "new-chat",
  template: {
    coderChoiceId: "claude:claude-opus-4-1",
    effort: "",
    mode: "build",
    accountId: "",
    fullPermissions: true,
    approvalLevel: "full",
  },
  connectorConnectionIds: [],
  enabled: true,
  createdBy: "user",
  createdAt: 1,
  updatedAt: 1,
  nextAt: Date.now() + 20 * HOUR,
  runs: [],
  ...more,
});

/** A run from two hours ago, or from midnight if that was yesterday. */
export const run = (status: ScheduleRun["status"], more: Partial<ScheduleRun> = {}): ScheduleRun => {
  const at = Math.max(Date.now() - 2 * HOUR, new Date().setHours(0, 0, 0, 0));
  return {
    runId: `${status}-${Math.random()}`,
    status,
    chatId: "chat-1",
    manual: false,
    seen: true,
    dueAt: at,
    at,
    finishedAt: at + 125_000,
    ...more,
  };
};

/** Plays the main process: it keeps the schedules and changes them at each call. */
export function keepSchedules(schedules: Schedule[]) {
  const kept = { schedules, attention: 0, refusal: "" };
  bridge.answer("call", (call) => {
    if (kept.refusal && call.op !== "list") return { ok: false, error: kept.refusal };
    kept.schedules = changed(kept.schedules, call);
    return { ok: true, schedules: structuredClone(kept.schedules), attention: kept.attention };
  });
  return kept;
}

function changed(schedules: Schedule[], call: SchedulerCall): Schedule[] {
  if (call.op === "create") return [...schedules, schedule("made", given(call.input))];
  if (call.op === "remove") return schedules.filter(({ id }) => id !== call.id);
  return schedules.map((one) => {
    if (call.op === "list" || one.id !== call.id) return one;
    if (call.op === "pause" || call.op === "discard") return { ...one, enabled: false };
    if (call.op === "resume" || call.op === "keep") return { ...one, enabled: true, awaitingOk: undefined };
    if (call.op === "update") return { ...one, ...given(call.input) };
    if (call.op === "options") return { ...one, notify: call.notify };
    if (call.op !== "seen") return one;
    return {
      ...one,
      runs: one.runs.map((each) => ({ ...each, seen: each.seen || each.runId === call.runId })),
    };
  });
}

const given = ({ template: _, target: __, ...input }: ScheduleInput) => input as Partial<Schedule>;

export async function openScheduler(schedules: Schedule[], theme: "tamsel" | "light" = "tamsel") {
  resetOwnStates();
  const frame = await openDashboard();
  await window.zpDash.setAgentTheme(theme);
  const space = (id: string, name: string, path: string) => ({
    id,
    name,
    path,
    branch: "main",
    extraDirs: [],
    workspaces: [],
  });
  state.spaces.push(
    space("default", "Default", "/home/ada/Documents/.tamsel/default"),
    space("s", "Shop", "/home/ada/shop"),
  );
  const kept = keepSchedules(schedules);
  const opened: string[] = [];
  window.tamselOpenAgentChat = async (chatId) => void opened.push(chatId);
  await followSchedules(frame);
  await frame.showView("scheduler");
  await refreshSchedules();
  return { kept, frame, opened };
}
