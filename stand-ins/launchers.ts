/** Puts the stand-ins on a PATH, each as a program of its own name. */
import {
  accessSync,
  constants,
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, delimiter, dirname, join } from "node:path";
import { BUILD } from "../scripts/build.ts";
import { BACKEND_PROGRAM } from "./backend/scenario.ts";

const isWindows = process.platform === "win32";
const folder = join(BUILD, "stand-ins");
const programs = join(import.meta.dirname, "programs");
/** Halves the time that a stand-in takes to start. */
const KEEP_COMPILED = `NODE_COMPILE_CACHE='${join(BUILD, "compiled-stand-ins")}'`;

/** The folder with a launcher for every stand-in. */
export function makeLaunchers(): string {
  for (const name of names()) writeLauncher(join(folder, name), join(programs, `${name}.ts`));
  return folder;
}

/** The backend program is on no PATH: the app looks for it among its own resources. */
export function provideBackend(): string {
  const program = join(BUILD, "backend", BACKEND_PROGRAM);
  writeLauncher(program, join(import.meta.dirname, "backend", `${BACKEND_PROGRAM}.ts`));
  return program;
}

function writeLauncher(program: string, script: string): void {
  if (isWindows) write(`${program}.cmd`, `@"${process.execPath}" "${script}" %*\r\n`);
  else write(program, `#!/bin/sh\n${KEEP_COMPILED} exec '${process.execPath}' '${script}' "$@"\n`);
}

/**
 * Lets the variables' PATH end with the stand-ins, so that a real program always comes first. Answers which
 * programs only a stand-in plays.
 */
export function addMissingPrograms(env: NodeJS.ProcessEnv): string[] {
  const folders = (env.PATH ?? "").split(delimiter);
  const missing = names().filter((name) => !folders.some((folder) => isProgram(join(folder, name))));
  if (missing.length > 0) {
    env.PATH = [...folders, makeLaunchers()].join(delimiter);
  }
  return missing;
}

function names(): string[] {
  return globSync("*.ts", { cwd: programs, exclude: ["*.test.ts"] }).map((file) => basename(file, ".ts"));
}

function isProgram(path: string): boolean {
  return (isWindows ? [".exe", ".cmd", ".bat"] : [""]).some((ending) => {
    try {
      accessSync(path + ending, constants.X_OK);
      return statSync(path + ending).isFile();
    } catch {
      return false;
    }
  });
}

/** Tests do this while others already run the launchers, so a file is never seen half written. */
function write(file: string, text: string): void {
  if (existsSync(file) && readFileSync(file, "utf8") === text) return;
  mkdirSync(dirname(file), { recursive: true });
  const whole = `${file}.${process.pid}`;
  writeFileSync(whole, text, { mode: 0o755 });
  renameSync(whole, file);
}
