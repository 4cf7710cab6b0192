/**
 * The examples that an empty Scheduler offers. Each opens the form with its instruction and time filled in.
 */
import type { ScheduleTime } from "../../../common/contract/schedules.ts";
import { ownZone } from "./words.ts";

const HOUR_MS = 3_600_000;
const TONIGHT = 22;
const FRIDAY = 5;

export interface Starter {
  name: string;
  label: string;
  prompt: string;
  when(now: number): ScheduleTime;
}

export const STARTERS: Starter[] = [
  {
    name: "tests",
    label: "Run tests tonight",
    prompt: "Run the full test suite and tell me what failed and why.",
    // Late in the evening, "tonight" means in an hour.
    when: (now) => ({
      frequency: "once",
      at: Math.max(new Date(now).setHours(TONIGHT, 0, 0, 0), now + HOUR_MS),
      timezone: ownZone(),
    }),
  },
  {
    name: "standup",
    label: "Friday standup",
    prompt: "Write my standup from this week's commits.",
    when: () => ({ frequency: "weekly", time: "09:00", weekday: FRIDAY, timezone: ownZone() }),
  },
  {
    name: "logs",
    label: "Morning log check",
    prompt: "Check the prod logs from the last 24 hours and tell me about any new errors.",
    when: () => ({ frequency: "weekdays", time: "09:00", weekday: 0, timezone: ownZone() }),
  },
];
