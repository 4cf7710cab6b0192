/**
 * Plays a computer on which the id of each process that has ended is given out again at once, as process 2 of its own
 * process table. Prints which strangers are still alive in the end.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { until } from "../../../../test/until.ts";
import { stopChild } from "./process-group.ts";
import { isThere } from "./process-start.ts";

const KILL_AFTER_MS = 3500;

/** Another program, which leads a group of that number. */
async function strangerWith(pid: number): Promise<ChildProcess> {
  return until(() => {
    writeFileSync("/proc/sys/kernel/ns_last_pid", String(pid - 1));
    const stranger = spawn("sleep", ["600"], { detached: true, stdio: "ignore" });
    if (stranger.pid === pid) return stranger;
    stranger.kill();
  }, `a program with the id ${pid}`);
}

async function afterItsEnd(): Promise<boolean> {
  const child = spawn("true", { detached: true });
  await once(child, "exit");
  const stranger = await strangerWith(child.pid!);
  stopChild(child, "SIGKILL");
  await wait(100);
  return stranger.signalCode === null;
}

/** The guard asks a dead app's programs to end, and kills what has not done so in time. */
async function whileTheGuardWaits(): Promise<boolean> {
  const script = `
    import { spawn } from "node:child_process";
    import { guardGroup } from ${JSON.stringify(import.meta.resolve("./orphan-guard.ts"))};
    const left = spawn("sleep", ["600"], { detached: true, stdio: "ignore" });
    guardGroup(left);
    setTimeout(() => console.log(left.pid), 500);`;
  const app = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const left = Number(await once(app.stdout, "data"));
  app.kill("SIGKILL");
  await until(() => !isThere(left), "the end of what the app has left");
  const stranger = await strangerWith(left);
  await wait(KILL_AFTER_MS);
  return stranger.signalCode === null;
}

console.log(
  JSON.stringify({ afterItsEnd: await afterItsEnd(), whileTheGuardWaits: await whileTheGuardWaits() }),
);
process.exit();
