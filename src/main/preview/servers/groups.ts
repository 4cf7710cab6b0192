/**
 * Sees to it that no dev server outlives the app. A quit stops their process groups. After a crash a guard process
 * does, when its pipe from the app closes. Should the guard be gone too, the next start finds them in the state file.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { rmSync } from "node:fs";
import type { Socket } from "node:net";
import { fieldsOf, recordsOf } from "../../../common/rules/loose-json.ts";
import { type Clock, sleep } from "../../base/clock.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { killProcessGroup } from "../../base/programs/process-group.ts";
import { runProgram } from "../../base/programs/run-program.ts";

const STOP_GRACE_MS = 3000;
const END_POLL_MS = 50;

/** It is given on the command line, so that it needs no file of a build that may be replaced meanwhile. */
const GUARD = `
  const groups = new Set();
  const signalAll = (signal) => groups.forEach((id) => {
    try {
      if (process.platform !== "win32") process.kill(-id, signal);
      else require("node:child_process").spawnSync("taskkill", ["/pid", String(id), "/T", "/F"], { windowsHide: true });
    } catch {}
  });
  const end = () => {
    if (groups.size === 0) process.exit(0);
    signalAll("SIGTERM");
    setTimeout(() => { signalAll("SIGKILL"); process.exit(0); }, ${STOP_GRACE_MS});
  };
  process.on("SIGHUP", () => {});
  require("node:readline").createInterface({ input: process.stdin }).on("close", end).on("error", end).on("line", (line) => {
    const [word, value] = line.split(" ");
    const id = Number(value);
    if (!Number.isInteger(id) || id <= 1) return;
    if (word === "add") groups.add(id);
    else if (word === "remove") groups.delete(id);
  });
`;

interface Group {
  pgid: number;
  /** As `ps` prints it; empty until known. It tells the process from a later one with the same id. */
  startedAt: string;
  folder: string;
  name: string;
}

export function createGroups({ stateFile, clock }: { stateFile: string; clock: Clock }) {
  const running = new Map<number, Group>();
  /** The groups that are guarded, also those that were asked to end and have not been killed yet. */
  const guarded = new Set<number>();
  let guard: ChildProcess | null = null;

  function save(): void {
    try {
      if (running.size === 0) rmSync(stateFile, { force: true });
      else writeWhole(stateFile, JSON.stringify({ groups: [...running.values()] }, null, 2));
    } catch {
      // The guard still holds them, and the next change writes the file again.
    }
  }

  function startGuard(): ChildProcess {
    const child = spawn(process.execPath, ["-e", GUARD], {
      detached: true,
      stdio: ["pipe", "ignore", "ignore"],
      windowsHide: true,
    });
    const forget = () => {
      if (guard === child) guard = null;
    };
    child.on("error", forget).on("exit", forget).unref();
    (child.stdin as Socket | null)?.on("error", forget).unref();
    return child;
  }

  /** The whole group is killed even when its leader has gone: a package manager can leave its server on the port. */
  function end(pgid: number): void {
    signal(pgid, "SIGTERM");
    // Only a repeating timer lets the app exit meanwhile. The guard then finishes the work.
    const cancel = clock.every(STOP_GRACE_MS, () => {
      cancel();
      signal(pgid, "SIGKILL");
      if (guarded.delete(pgid)) guard?.stdin?.write(`remove ${pgid}\n`);
      if (guarded.size > 0) return;
      // With nothing left to guard it goes too: it is as large as any process of its kind.
      guard?.stdin?.end();
      guard = null;
    });
  }

  return {
    add(pgid: number, server: Pick<Group, "folder" | "name">): void {
      const group = { pgid, startedAt: "", ...server };
      running.set(pgid, group);
      guarded.add(pgid);
      const news = guard ? [pgid] : [...guarded];
      guard ??= startGuard();
      guard.stdin?.write(news.map((id) => `add ${id}\n`).join(""));
      save();
      void startTimeOf(pgid).then((startedAt) => {
        group.startedAt = startedAt;
        if (running.get(pgid) === group) save();
      });
    },

    stop(pgid: number): void {
      running.delete(pgid);
      save();
      end(pgid);
    },

    /** Resolves once all that were stopped have ended, and so have let go of their ports. */
    async ended(): Promise<void> {
      while ([...guarded].some((pgid) => !running.has(pgid) && isAlive(pgid)))
        await sleep(clock, END_POLL_MS);
    },

    /** Stops what an earlier run left, and returns how many groups that were. */
    async cleanupLeftovers(): Promise<number> {
      const found = readJsonFile(stateFile);
      if (found.state !== "read") return 0;
      let stopped = 0;
      for (const { pgid, startedAt } of recordsOf(fieldsOf(found.value).groups)) {
        if (typeof pgid !== "number" || !Number.isInteger(pgid) || pgid <= 1 || !startedAt) continue;
        if ((await startTimeOf(pgid)) !== startedAt) continue;
        end(pgid);
        stopped++;
      }
      save();
      return stopped;
    },
  };
}

function signal(pgid: number, name: NodeJS.Signals): void {
  try {
    killProcessGroup(pgid, name);
  } catch {
    // The group has ended already.
  }
}

/** Windows has no groups to ask about, and ends a tree at once. */
function isAlive(pgid: number): boolean {
  try {
    return process.kill(-pgid, 0);
  } catch {
    return false;
  }
}

/** Empty when the process is gone, or the system has no `ps`. */
async function startTimeOf(pid: number): Promise<string> {
  const program = { command: "/bin/ps", args: ["-o", "lstart=", "-p", String(pid)] };
  return (await runProgram(program, { timeoutMs: 5000 })).stdout.trim();
}
