/** Puts the stand-ins on a PATH, each as a program of its own name. */
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { BUILD } from "../scripts/build.ts";
import { quoteLine, shellQuote } from "../src/main/clis/launch/posix-line.ts";
import { BACKEND_PROGRAM } from "./backend/scenario.ts";

const isWindows = process.platform === "win32";
const folder = join(BUILD, "stand-ins");
const programs = join(import.meta.dirname, "programs");
/** Halves the time that a stand-in takes to start. */
const KEEP_COMPILED = `NODE_COMPILE_CACHE=${shellQuote(join(BUILD, "compiled-stand-ins"))}`;

/** The folder with a launcher for every stand-in. */
export function makeLaunchers(): string {
  for (const name of names()) writeLauncher(join(folder, name), join(programs, `${name}.ts`));
  return folder;
}

/** A folder with launchers for these stand-ins and no others. */
export function makeLaunchersOf(chosen: readonly string[]): string {
  const own = `${folder}-${chosen.join("-")}`;
  for (const name of chosen) writeLauncher(join(own, name), join(programs, `${name}.ts`));
  return own;
}

/** The backend program is on no PATH: the app looks for it among its own resources. */
export function provideBackend(): string {
  const program = join(BUILD, "backend", BACKEND_PROGRAM);
  writeLauncher(program, join(import.meta.dirname, "backend", `${BACKEND_PROGRAM}.ts`));
  return program;
}

/**
 * The speech engine's helper, which the app asks once whether it can run. The app gives it only some seconds, in which a
 * very busy computer may not even have started Node.
 */
export function provideSpeechHelper(): string {
  const program = join(BUILD, "backend", "speech-helper");
  const canRun = { available: true, macos_ok: true, locale_supported: true, assets_installed: true };
  const answer = JSON.stringify({ type: "ready", locale: "en-US", ...canRun });
  if (isWindows) write(`${program}.cmd`, `@echo ${answer}\r\n`);
  else write(program, `#!/bin/sh\necho '${answer}'\n`);
  return program;
}

function writeLauncher(program: string, script: string): void {
  if (isWindows) write(`${program}.cmd`, batchLauncher(process.execPath, script));
  else write(program, `#!/bin/sh\n${KEEP_COMPILED} exec ${quoteLine([process.execPath, script])} "$@"\n`);
}

/** A launcher for Windows. The app reads from such a file what it has to start. */
export const batchLauncher = (node: string, script: string) => `@"${node}" "${script}" %*\r\n`;

function names(): string[] {
  return globSync("*.ts", { cwd: programs, exclude: ["*.test.ts"] }).map((file) => basename(file, ".ts"));
}

/** Writes a launcher. Other tests may already be running it, so nobody may ever see half of it. */
function write(file: string, text: string): void {
  if (existsSync(file) && readFileSync(file, "utf8") === text) return;
  mkdirSync(dirname(file), { recursive: true });
  const whole = `${file}.${process.pid}`;
  writeFileSync(whole, text, { mode: 0o755 });
  renameSync(whole, file);
}
