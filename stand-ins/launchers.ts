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

const isWindows = process.platform === "win32";
const folder = join(BUILD, "stand-ins");
const programs = join(import.meta.dirname, "programs");

/** The folder with a launcher for every stand-in. */
export function makeLaunchers(): string {
  for (const name of names()) {
    const script = join(programs, `${name}.ts`);
    if (isWindows) write(join(folder, `${name}.cmd`), `@"${process.execPath}" "${script}" %*\r\n`);
    else write(join(folder, name), `#!/bin/sh\nexec '${process.execPath}' '${script}' "$@"\n`);
  }
  return folder;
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
