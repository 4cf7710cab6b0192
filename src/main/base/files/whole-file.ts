/** State files are written whole or not at all, and one that can't be read is never written over. */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { parseJsonFile } from "../../../common/rules/loose-json.ts";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";

const LONGEST_WRITE_MS = 60_000;
/** The pauses between tries. Windows replaces no file that a backup, virus scan or search index has open. */
const PAUSES_MS = [10, 20, 40, 80, 150, 300, 600, 1000];
const HELD: readonly string[] = ["EPERM", "EBUSY", "EACCES"];

export interface WriteOptions {
  /** For accounts, keys and personal history: only their owner may read the file and the folders made for it. */
  ownerOnly?: boolean;
  /** Waits for the disk, so that not even a power cut leaves an empty file. That takes milliseconds. */
  flush?: boolean;
  /** Folders are made only inside this one, as by `makeFolderWithin`. */
  within?: string;
}

/**
 * Makes a folder in a project, and those on the way to it, but never the project's own. One that was just renamed or put
 * into the trash would come back as an empty folder, which the app and its agents would take for the project.
 */
export function makeFolderWithin(project: string, folder: string): void {
  let made = project;
  for (const name of relative(project, folder).split(sep).filter(Boolean)) {
    made = join(made, name);
    try {
      mkdirSync(made, { mode: 0o700 });
    } catch (error) {
      if (codeOf(error) === "ENOENT")
        throw Object.assign(new Error(`${project} has been moved or deleted.`), { code: "ENOENT" });
      if (codeOf(error) !== "EEXIST") throw error;
    }
  }
}

/** Makes the folder when it is missing. Throws what the disk answers, and then the old file is as it was. */
export function writeWhole(
  file: string,
  content: string | Uint8Array,
  { ownerOnly, flush, within }: WriteOptions = {},
): void {
  const temporary = `${file}.${process.pid}.tmp`;
  if (within) makeFolderWithin(within, dirname(file));
  else mkdirSync(dirname(file), { recursive: true, mode: ownerOnly ? 0o700 : undefined });
  try {
    // A temporary file that a crash left behind has its old rights, and one that an agent has put there may
    // be a link to anywhere.
    rmSync(temporary, { force: true });
    writeFileSync(temporary, content, { mode: ownerOnly ? 0o600 : undefined, flush, flag: "wx" });
    whenFree(() => renameSync(temporary, file));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/**
 * Writes a file for its owner only, without holding up the main process while the disk is slow. Two writes of one file
 * must not overlap.
 */
export async function writeWholeAside(
  file: string,
  content: string | Uint8Array,
  { flush }: Pick<WriteOptions, "flush"> = {},
): Promise<void> {
  const temporary = `${file}.${process.pid}.tmp`;
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  try {
    await rm(temporary, { force: true });
    await writeFile(temporary, content, { mode: 0o600, flush, flag: "wx" });
    await whenFreeAside(() => rename(temporary, file));
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** Does something to a file. While another program has the file open, it is tried again for a while. */
export function whenFree<Result>(work: () => Result, os = hostOs()): Result {
  for (const pauseMs of PAUSES_MS) {
    try {
      return work();
    } catch (error) {
      if (!isHeld(error, os)) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
  }
  return work();
}

/** The same, but other work goes on during the pauses. */
export async function whenFreeAside<Result>(work: () => Promise<Result>, os = hostOs()): Promise<Result> {
  for (const pauseMs of PAUSES_MS) {
    try {
      return await work();
    } catch (error) {
      if (!isHeld(error, os)) throw error;
    }
    await pause(pauseMs);
  }
  return work();
}

const isHeld = (error: unknown, os: Os) => os === "win32" && HELD.includes(codeOf(error));

/**
 * Removes what a killed app was just writing in this folder. Nobody reads such a file again, and it may hold what the
 * user has deleted since.
 */
export function removeCutWrites(folder: string, now = Date.now()): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder).filter((name) => /\.\d+\.tmp$/.test(name))) {
    const file = join(folder, name);
    // Another program of the app's may be writing at this moment.
    const written = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? now;
    if (now - written > LONGEST_WRITE_MS) rmSync(file, { force: true });
  }
}

export type JsonFile =
  | { state: "read"; value: unknown }
  | { state: "missing" }
  /** There is a file, but the disk refused it or it holds no JSON. */
  | { state: "damaged"; error: unknown };

export function readJsonFile(file: string): JsonFile {
  try {
    return { state: "read", value: parseJsonFile(readFileSync(file, "utf8")) };
  } catch (error) {
    return codeOf(error) === "ENOENT" ? { state: "missing" } : { state: "damaged", error };
  }
}

/**
 * Why the system refuses the file for now, as it does while no file descriptor is free; else undefined. Such a file may
 * be sound, so it is neither moved aside nor written over.
 */
export function refusalIn(found: JsonFile): Error | undefined {
  return found.state === "damaged" && codeOf(found.error) ? (found.error as Error) : undefined;
}

/** Moves a file that can't be read out of the way, under a dated name, which it answers. Throws when it can't. */
export function setAside(file: string, now = Date.now()): string {
  const aside = `${file}.damaged-${new Date(now).toISOString().replaceAll(/[:.]/g, "-")}`;
  whenFree(() => renameSync(file, aside));
  return aside;
}

/** The system's name for a failure, such as "ENOENT"; empty for any other. */
export function codeOf(error: unknown): string {
  return error instanceof Error && "code" in error && typeof error.code === "string" ? error.code : "";
}
