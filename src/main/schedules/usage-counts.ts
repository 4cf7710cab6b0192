/** What the account's schedules and repeats add to this computer's hourly counts. */

import type { Fields } from "../../common/rules/loose-json.ts";
import { numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { Cloud } from "../cloud/index.ts";
import type { RepeatRow } from "./repeats.ts";
import type { ScheduleRow } from "./schedules.ts";

const RUN_FIELDS: Record<string, string> = {
  done: "runsDone",
  "needs-you": "runsNeedYou",
  failed: "runsFailed",
  stopped: "runsStopped",
};

interface CountParts {
  hourly: Cloud["hourly"];
  ownerId(): string;
  /** Each throws while its file can't be read, and is then left out. */
  schedules(): readonly ScheduleRow[];
  repeats(): readonly RepeatRow[];
}

export function createUsageCounts({ hourly, ownerId, schedules, repeats }: CountParts) {
  const add = (group: string, counts: Record<string, unknown>) => {
    for (const [field, amount] of Object.entries(counts)) hourly.add(ownerId(), group, field, Number(amount));
    refresh();
  };

  /** Counts the schedules and repeats. Only a change of the numbers is written. */
  function refresh(): void {
    const owner = ownerId();
    const isOwn = (row: { ownerId: string }) => row.ownerId === owner;
    try {
      const own = schedules().filter(isOwn);
      const count = (isMeant: (row: ScheduleRow) => unknown) => own.filter(isMeant).length;
      hourly.setSnapshot(owner, "scheduler", {
        activeSchedules: count(({ enabled, awaitingOk }) => enabled && !awaitingOk),
        pausedSchedules: count(({ enabled, nextAt, awaitingOk }) => !enabled && nextAt && !awaitingOk),
        awaitingOk: count(({ awaitingOk }) => awaitingOk),
      });
      const active = repeats().filter((row) => isOwn(row) && row.enabled);
      hourly.setSnapshot(owner, "repeats", { activeRepeats: active.length });
    } catch {
      // The reason is told wherever the rows themselves are asked for.
    }
  }

  return {
    refresh,
    schedule(kind: string, { byAgent, manual, status, sec }: Fields = {}): void {
      if (kind !== "run") add("scheduler", { [kind]: 1, ...(byAgent === true && { createdByAgent: 1 }) });
      else {
        const field = RUN_FIELDS[textOf(status)];
        const counts = { runs: 1, ...(manual === true && { runsManual: 1 }), ...(field && { [field]: 1 }) };
        add("scheduler", { ...counts, runSec: numberOf(sec) });
      }
    },
    repeat(kind: string, { ok, sec }: Fields = {}): void {
      if (kind === "changed") add("repeats", { changed: 1 });
      else add("repeats", { runs: 1, ...(ok === false && { runsFailed: 1 }), runSec: numberOf(sec) });
    },
  };
}
