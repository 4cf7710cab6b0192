/** Runs one shell command for the worker, and ends it when the worker is gone. */
import { type ChildProcess, spawn } from "node:child_process";
import { stopChild } from "../base/programs/process-group.ts";
import { readOrder, STOPPED_CODE } from "./inputs.ts";

const STOP_GRACE_MS = 500;
let shell: ChildProcess | undefined;
let isStopping = false;

function exit(code: number): never {
  if (shell) stopChild(shell, "SIGKILL");
  process.exit(code);
}

process.stdin.on("end", () => exit(STOPPED_CODE));
process.on("SIGTERM", () => {
  if (!shell) exit(STOPPED_CODE);
  isStopping = true;
  stopChild(shell);
  setTimeout(() => exit(STOPPED_CODE), STOP_GRACE_MS);
});

const { command } = await readOrder(128 * 1024);
if (typeof command !== "string" || !command.trim()) exit(1);
shell = spawn("/bin/bash", ["-o", "pipefail", "-c", command], {
  detached: true,
  stdio: ["ignore", "inherit", "inherit"],
});
shell
  .on("error", () => exit(1))
  .on("exit", (code) => exit(isStopping ? STOPPED_CODE : (code ?? STOPPED_CODE)));
