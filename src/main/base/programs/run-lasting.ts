import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { envIn, hostOs } from "../system.ts";
import { attempt } from "../thrown.ts";
import { SHELL_SIGNAL, stopChild } from "./process-group.ts";
import { isThere, processStart } from "./process-start.ts";
import { failedRun, type Program, type RunResult } from "./run-program.ts";

/** Ends a group that still runs after so many seconds, and itself with the group. */
const LIMIT = `${SHELL_SIGNAL}
first=$(began "$1")
for second in $(seq "$2"); do
  sleep 1
  kill -s 0 -- "-$1" 2>/dev/null || exit
done
signal KILL "$1" "$first"`;

/** Windows ends what the app has started with it, so there this runs the program. It keeps to the limit too. */
const KEEPER = `
const { spawn, spawnSync } = require("node:child_process");
const [limitMs, command, ...args] = process.argv.slice(1);
const child = spawn(command, args, { stdio: "inherit", windowsHide: true });
child.on("error", ({ message }) => { console.error(message); process.exit(1); });
child.on("exit", (code) => process.exit(code ?? 1));
setTimeout(() => spawnSync("taskkill", ["/pid", String(child.pid), "/T", "/F"], { windowsHide: true }), Number(limitMs));`;

/**
 * A run that goes on when the app ends. It prints into files: a pipe would break with the app, and the program would die
 * at its next line. Never rejects. The signal ends it with all it started, and so does the limit once the app has gone:
 * one that hangs, such as over a question, would stay for good. `folder` is the run's own, and is removed after it.
 */
export async function runLasting(
  program: Program,
  { signal, limitMs, folder }: { signal: AbortSignal; limitMs: number; folder: string },
): Promise<RunResult> {
  const files = ["stdout", "stderr"].map((name) => join(folder, name));
  const [stdout, stderr] = files.map((file) => openSync(file, "w", 0o600));
  const textOf = (file: string) => readFileSync(file, "utf8");
  try {
    const { command, args, env, cwd } = hostOs() === "win32" ? kept(program, limitMs) : program;
    const child = spawn(command, args, {
      env: envIn(env, cwd),
      cwd,
      detached: true,
      windowsHide: true,
      stdio: ["ignore", stdout, stderr],
    });
    const limit = limitGroup(child, limitMs);
    if (child.pid) noteProcess(folder, child.pid, limitMs);
    const stop = () => stopChild(child, "SIGKILL");
    signal.addEventListener("abort", stop);
    const [code] = await once(child, "exit");
    signal.removeEventListener("abort", stop);
    limit?.kill();
    return { ok: code === 0, code: code ?? 1, stdout: textOf(files[0]!), stderr: textOf(files[1]!) };
  } catch (error) {
    return failedRun(error instanceof Error ? error.message : String(error));
  } finally {
    for (const file of [stdout, stderr]) closeSync(file!);
    // An update may have left thousands of files there.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Whether the run that has this folder still goes on, also one that an earlier start of the app has left to finish. */
export function isLastingRun(folder: string): boolean {
  try {
    const { pid, start, until } = JSON.parse(readFileSync(noteIn(folder), "utf8"));
    return Date.now() < until && isThere(pid) && processStart(pid) === start;
  } catch {
    return false;
  }
}

function noteProcess(folder: string, pid: number, limitMs: number): void {
  const note = { pid, start: processStart(pid), until: Date.now() + limitMs };
  // Without room for it the run goes on as well.
  attempt(() => writeFileSync(noteIn(folder), JSON.stringify(note)));
}

const noteIn = (folder: string) => join(folder, "process.json");

/** Its words, output and result are the program's. */
export function kept({ command, args, ...more }: Program, limitMs: number): Program {
  return {
    ...more,
    command: process.execPath,
    args: ["-e", KEEPER, "--", String(limitMs), command, ...args],
  };
}

function limitGroup({ pid }: ChildProcess, limitMs: number): ChildProcess | undefined {
  if (pid === undefined || hostOs() === "win32") return;
  const words = ["-c", LIMIT, "tamsel-run-limit", String(pid), String(Math.ceil(limitMs / 1000))];
  const limit = spawn("/bin/sh", words, { cwd: "/", detached: true, stdio: "ignore" });
  limit.on("error", () => {});
  limit.unref();
  return limit;
}
