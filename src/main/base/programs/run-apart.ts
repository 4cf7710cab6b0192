/**
 * Runs programs from a small process beside the app's own. Linux copies a process before the copy becomes the program:
 * of one as large as the app that takes tens of milliseconds, in which no window and no agent is answered.
 */
import { type ChildProcess, fork } from "node:child_process";
import type { Os } from "../../../platform/desktop.ts";
import { failedRun, type Program, type RunPlainly, type RunResult, runProgram } from "./run-program.ts";
import { workerFile } from "./worker-file.ts";

export interface RunRequest {
  id: number;
  program: Program;
  limits: Parameters<RunPlainly>[1];
}

export interface RunAnswer {
  id: number;
  result: RunResult;
}

/** The process starts with the first run, and ends with the app. */
export function createRunApart(os: Os): RunPlainly {
  if (os !== "linux") return runProgram;
  const waiting = new Map<number, (result: RunResult) => void>();
  let runner: ChildProcess | null = null;
  let lastId = 0;

  function start(): ChildProcess {
    const started = fork(workerFile(import.meta, "run-apart-worker"), {
      // Otherwise a Ctrl+C in the terminal that the app was started from would end this process too.
      detached: true,
      execArgv: [],
      stdio: ["ignore", "ignore", "ignore", "ipc"],
    });
    started.unref();
    started.on("message", ({ id, result }: RunAnswer) => {
      waiting.get(id)?.(result);
      waiting.delete(id);
      if (waiting.size === 0) started.channel?.unref();
    });
    const lose = () => {
      if (runner !== started) return;
      runner = null;
      for (const answer of waiting.values()) answer(failedRun("The program's starter has ended."));
      waiting.clear();
    };
    started.on("error", lose);
    started.on("exit", lose);
    return started;
  }

  return (program, limits) =>
    new Promise((resolve) => {
      runner ??= start();
      const request: RunRequest = { id: ++lastId, program, limits };
      waiting.set(request.id, resolve);
      runner.channel?.ref();
      runner.send(request);
    });
}
