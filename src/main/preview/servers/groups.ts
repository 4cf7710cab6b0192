/**
 * Sees to it that no dev server outlives the app. A quit stops their process groups. After a crash a guard process
 * does, when its pipe from the app closes. Should the guard be gone too, the next start finds them in the state file.
 */
import type { ChildProcess } from "node:child_process";
import { rmSync } from "node:fs";
import { fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { type Clock, sleep } from "../../base/clock.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { guardGroup } from "../../base/programs/orphan-guard.ts";
import { isGroupAlive, killProcessGroup, type Leader, leaderOf } from "../../base/programs/process-group.ts";
import { processStart } from "../../base/programs/process-start.ts";
import { attempt } from "../../base/thrown.ts";

const STOP_GRACE_MS = 3000;
/** The system may take a while to end a killed process, and some stay in its table for good. */
const END_LIMIT_MS = 2 * STOP_GRACE_MS;
const END_POLL_MS = 50;

interface Group {
  pgid: number;
  /** When the leader began, which tells it from a later process with the same id. */
  startedAt: string;
  folder: string;
  name: string;
}

export function createGroups({ stateFile, clock }: { stateFile: string; clock: Clock }) {
  const running = new Map<ChildProcess, { group: Group; release(): void }>();
  /** The leaders of the groups that were asked to end, and until when their end is waited for. */
  const ending = new Map<Leader, number>();

  function save(): void {
    try {
      if (running.size === 0) rmSync(stateFile, { force: true });
      else {
        const groups = [...running.values()].map(({ group }) => group);
        writeWhole(stateFile, JSON.stringify({ groups }, null, 2));
      }
    } catch {
      // The guard still holds them, and the next change writes the file again.
    }
  }

  /** The whole group is killed even when its leader has gone: a package manager can leave its server on the port. */
  function end(leader: Leader, release = () => {}): void {
    ending.set(leader, clock.steady() + END_LIMIT_MS);
    signal(leader, "SIGTERM");
    // A repeating timer doesn't keep the app from exiting. If it exits first, the guard ends the group.
    const cancel = clock.every(STOP_GRACE_MS, () => {
      cancel();
      signal(leader, "SIGKILL");
      release();
    });
  }

  return {
    add(child: ChildProcess, server: Pick<Group, "folder" | "name">): void {
      const { pid } = child;
      if (pid === undefined) return;
      const group = { pgid: pid, startedAt: processStart(pid), ...server };
      running.set(child, { group, release: guardGroup(child) });
      save();
    },

    stop(child: ChildProcess): void {
      const found = running.get(child);
      if (!found) return;
      running.delete(child);
      save();
      end(leaderOf(child)!, found.release);
    },

    /** Resolves once all that were stopped have ended, and so have let go of their ports. */
    async ended(): Promise<void> {
      for (const [leader, limit] of ending) {
        while (isGroupAlive(leader) && clock.steady() < limit) await sleep(clock, END_POLL_MS);
        ending.delete(leader);
      }
    },

    /** Stops what an earlier run left, and returns how many groups that were. */
    cleanupLeftovers(): number {
      const found = readJsonFile(stateFile);
      if (found.state !== "read") return 0;
      let stopped = 0;
      for (const { pgid, startedAt } of recordsOf(fieldsOf(found.value).groups)) {
        if (typeof pgid !== "number" || !Number.isInteger(pgid) || pgid <= 1) continue;
        const hasEnded = () => processStart(pgid) !== startedAt;
        if (!textOf(startedAt) || hasEnded()) continue;
        end({ pid: pgid, hasEnded });
        stopped++;
      }
      save();
      return stopped;
    },
  };
}

/** The group may have ended already. */
function signal(leader: Leader, name: NodeJS.Signals): void {
  attempt(() => killProcessGroup(leader, name));
}
