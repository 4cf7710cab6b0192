import { spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { envIn, hostOs } from "../system.ts";
import { attempt, messageOf } from "../thrown.ts";
import { stopChild } from "./process-group.ts";
import { isThere, processStart } from "./process-start.ts";
import { failedRun, type Program, type RunResult } from "./run-program.ts";

/** Windows ends what the app has started with it, so there this runs the program. */
const KEEPER = `
const { spawn } = require("node:child_process");
const [command, ...args] = process.argv.slice(1);
const child = spawn(command, args, { stdio: "inherit", windowsHide: true });
child.on("error", ({ message }) => { console.error(message); process.exit(1); });
child.on("exit", (code) => process.exit(code ?? 1));`;

/**
 * A run that goes on when the app ends. It prints into files: a pipe would break with the app, and the program would die
 * at its next line. Never rejects. The signal ends it with all it started. After `limitMs` no later start of the app takes
 * it for one that still does something. `folder` is the run's own, and is removed after it.
 */
export async function runLasting(
  program: Program,
  { signal, limitMs, folder }: { signal: AbortSignal; limitMs: number; folder: string },
): Promise<RunResult> {
  const files = ["stdout", "stderr"].map((name) => join(folder, name));
  const [stdout, stderr] = files.map((file) => openSync(file, "w", 0o600));
  const textOf = (file: string) => readFileSync(file, "utf8");
  try {
    const { command, args, env, cwd } = hostOs() === "win32" ? kept(program) : program;
    const child = spawn(command, args, {
      env: envIn(env, cwd),
      cwd,
      detached: true,
      windowsHide: true,
      stdio: ["pipe", stdout, stderr],
    });
    // Nobody sees a question, for which it may wait without end. Enter takes the answer that it suggests.
    child.stdin?.on("error", () => {}).end("\r");
    if (child.pid) noteProcess(folder, child.pid, limitMs);
    const stop = () => stopChild(child, "SIGKILL");
    signal.addEventListener("abort", stop);
    const [code] = await once(child, "exit");
    signal.removeEventListener("abort", stop);
    return { ok: code === 0, code: code ?? 1, stdout: textOf(files[0]!), stderr: textOf(files[1]!) };
  } catch (error) {
    return failedRun(messageOf(error));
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
export function kept({ command, args, ...more }: Program): Program {
  return {
    ...more,
    command: process.execPath,
    args: ["-e", KEEPER, "--", command, ...args],
  };
}
