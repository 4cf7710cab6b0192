/**
 * Folders for files that the app runs or reads back, or that an agent goes by. They never lie in the system's temporary
 * folder: an agent in a sandbox may write there, and what it changed would count outside.
 */
import { mkdirSync, mkdtempSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Os } from "../../../platform/desktop.ts";
import type { Environment } from "../system.ts";

const LEFT_MS = 24 * 60 * 60_000;

interface ScratchOwner {
  os: Os;
  home: string;
  dataDir: string;
}

/** On a Mac the data folder has a blank in its path, around which not every maker's installer puts quotes. */
export function scratchTop({ os, home, dataDir }: ScratchOwner): string {
  return os === "darwin" ? join(home, "Library", "Caches", "Tamsel", "scratch") : join(dataDir, "scratch");
}

/** Makes a new folder. The caller removes it. */
export function newScratch(top: string, name: string): string {
  mkdirSync(top, { recursive: true, mode: 0o700 });
  return mkdtempSync(join(top, `${name}-`));
}

/** Removes what a crash has left. Folders of the last day stay, because an install may outlast the app. */
export async function sweepScratch(top: string, now: number): Promise<void> {
  for (const name of await readdir(top).catch(() => [])) {
    const folder = join(top, name);
    const left = await stat(folder).catch(() => null);
    if (left && now - left.mtimeMs > LEFT_MS) await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Where agent programs unpack the libraries that they carry. Left to themselves they use the system's
 * temporary folder, and load whatever already lies there under that name. Removed when the app quits.
 */
export function unpackedIn(top: string): string {
  return join(top, `unpacked-${process.pid}`);
}

/** Makes a program and all that it starts put their own temporary files there. */
export function temporaryIn(folder: string): Environment {
  return { TMPDIR: folder, TMP: folder, TEMP: folder, BUN_TMPDIR: folder };
}
