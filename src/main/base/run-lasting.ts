import { spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, mkdtempSync, openSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { stopChild } from "./process-group.ts";
import { failedRun, type Program, type RunResult } from "./run-program.ts";
import { envIn, hostOs } from "./system.ts";

/**
 * A run that goes on when the app ends. It prints into files: a pipe would break with the app, and the program would die
 * at its next line. Never rejects. The signal ends it with all it started.
 */
export async function runLasting(
  { command, args, env, cwd }: Program,
  signal: AbortSignal,
): Promise<RunResult> {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-run-"));
  const files = ["stdout", "stderr"].map((name) => join(folder, name));
  const [stdout, stderr] = files.map((file) => openSync(file, "w", 0o600));
  const textOf = (file: string) => readFileSync(file, "utf8");
  try {
    const child = spawn(command, args, {
      env: envIn(env, cwd),
      cwd,
      detached: hostOs() !== "win32",
      windowsHide: true,
      stdio: ["ignore", stdout, stderr],
    });
    const stop = () => stopChild(child, "SIGKILL");
    signal.addEventListener("abort", stop);
    const [code] = await once(child, "exit");
    signal.removeEventListener("abort", stop);
    return { ok: code === 0, code: code ?? 1, stdout: textOf(files[0]!), stderr: textOf(files[1]!) };
  } catch (error) {
    return failedRun(error instanceof Error ? error.message : String(error));
  } finally {
    for (const file of [stdout, stderr]) closeSync(file!);
    rmSync(folder, { recursive: true, force: true });
  }
}
