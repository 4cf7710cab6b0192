/** The schedules of one data folder, on a clock and with a sender that a test moves. */
import { join } from "node:path";
import type { Schedule, ScheduleInput, ScheduleRun } from "../../common/contract/schedules.ts";
import type { Clock } from "../base/clock.ts";
import { createAgentSchedules, type RunOutcome, type ScheduleHooks, type ScheduleRow } from "./schedules.ts";

export const DAILY: ScheduleInput = {
  prompt: "check the logs, please",
  repoPath: "/work/shop",
  when: { frequency: "daily", time: "09:00", timezone: "UTC", weekday: 0 },
  target: "new-chat",
  template: { coderChoiceId: "claude:opus" },
};

export interface Sent {
  row: ScheduleRow;
  run: ScheduleRun;
  at: number;
  chatId: string;
  check(): void;
  end(outcome: RunOutcome): void;
}

/** What outlives a restart of the app. */
export function computer(folder: string, clock: Clock) {
  const sent: Sent[] = [];
  const told: string[] = [];
  const faults: unknown[] = [];
  const chats = new Set<string>();
  const busy = new Set<string>();
  const world = { ownerId: "ada", hasFolder: true, madeChats: 0 };

  function start(hooks: Partial<ScheduleHooks> = {}) {
    return createAgentSchedules({
      os: "linux",
      clock,
      file: join(folder, "agent-schedules.json"),
      report: (_, error) => faults.push(error),
      damaged: (sentence) => told.push(sentence),
      ownerId: () => world.ownerId,
      projectExists: () => world.hasFolder,
      chatExists: ({ chatId }) => chats.has(chatId),
      isAway: () => false,
      isBusy: (chatId) => busy.has(chatId),
      isWaiting: () => false,
      asksUser: () => false,
      checkAccounts: async () => {},
      async createChat() {
        const id = `chat-${++world.madeChats}`;
        chats.add(id);
        return id;
      },
      send: (row, chatId, check) =>
        new Promise((end) => sent.push({ row, run: row.runs[0]!, at: clock.now(), chatId, check, end })),
      changed() {},
      finished: (row, run) => told.push(`${row.name}: ${run.status}`),
      count() {},
      ...hooks,
    });
  }
  return { start, sent, told, faults, chats, busy, world, file: join(folder, "agent-schedules.json") };
}

export const statuses = ({ runs }: Pick<Schedule, "runs">) => runs.map(({ status }) => status);
