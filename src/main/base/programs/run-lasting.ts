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

/**
 * On Windows, the app's own children end with the app. So there the app starts this script, and the script
 * starts the program.
 */
const KEEPER = `
const { spawn } = require("node:child_process");
const [command, ...args] = process.argv.slice(1);
const child = spawn(command, args, { stdio: "inherit", windowsHide: true });
child.on("error", ({ message }) => { console.error(message); process.exit(1); });
child.on("exit", (code) => process.exit(code ?? 1));`;

/**
 * A run of a program that goes on when the app ends. Its output goes into files: a pipe would break with the
 * app, and the program would die at its next line. Never rejects. `signal` ends the program with all it has
 * started. After `limitMs`, `isLastingRun` no longer counts the run. `folder` belongs to this run alone, and
 * is removed after it.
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
    // Nobody sees what the program may ask, and it would wait for ever. Enter takes the suggested answer.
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
  // On a full disk the run goes on without its note.
  attempt(() => writeFileSync(noteIn(folder), JSON.stringify(note)));
}

const noteIn = (folder: string) => join(folder, "process.json");

/** The program as run by `KEEPER`. Arguments, output and exit code stay the same. */
export function kept({ command, args, ...more }: Program): Program {
  return {
    ...more,
    command: process.execPath,
    args: ["-e", KEEPER, "--", command, ...args],
  };
}
