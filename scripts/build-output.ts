/**
 * Writes the bundler's output into a folder that an app may be running from. Such an app loads a chunk when it first
 * needs it, which may be hours and many builds later.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { OutputFile, Plugin } from "esbuild";

/** Chunks lie beside their entry, so `import.meta.dirname` is the same folder in all of a program's code. */
export const CHUNK_NAMES = "[name]-[hash].chunk";

const isChunk = (path: string) => /\.chunk\.\w+(\.map)?$/.test(path);
const usersFolder = (buildFolder: string) => join(buildFolder, "used-by");

/** Marks the build as used. While this process lives, no other one removes a chunk from the folder. */
export function useBuild(buildFolder: string): void {
  mkdirSync(usersFolder(buildFolder), { recursive: true });
  writeFileSync(join(usersFolder(buildFolder), String(process.pid)), "");
}

/**
 * `changed` is called after a build that made a difference. Every task that splits code needs an `outdir` of
 * its own.
 */
export function writeOutput(buildFolder: string, changed = () => {}): Plugin {
  return {
    name: "write-output",
    setup(task) {
      const { splitting, outdir } = task.initialOptions;
      task.onEnd(({ errors, outputFiles = [] }) => {
        if (errors.length > 0) return;
        // Chunks come first, so that no entry ever names one that isn't there yet.
        const files = outputFiles.toSorted((a, b) => Number(isChunk(b.path)) - Number(isChunk(a.path)));
        const written = files.filter(replace);
        if (splitting && !isUsedByOthers(buildFolder)) removeOldChunks(outdir!, files);
        if (written.length > 0) changed();
      });
    },
  };
}

/**
 * Writes a file that has changed. A running app must find every file whole, so it is written beside its place
 * and then moved there.
 */
function replace({ path, contents }: OutputFile): boolean {
  if (existsSync(path) && readFileSync(path).equals(contents)) return false;
  mkdirSync(dirname(path), { recursive: true });
  const whole = `${path}.${process.pid}`;
  writeFileSync(whole, contents);
  renameSync(whole, path);
  return true;
}

function removeOldChunks(folder: string, current: OutputFile[]): void {
  const kept = new Set(current.map(({ path }) => path));
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (isChunk(path) && !kept.has(path)) rmSync(path, { force: true });
  }
}

/** A process that was killed leaves its mark behind, so marks are cleared here and not by their owners. */
function isUsedByOthers(buildFolder: string): boolean {
  const folder = usersFolder(buildFolder);
  const others = readdirSync(folder).filter((pid) => Number(pid) !== process.pid);
  const ended = others.filter((pid) => !isAlive(Number(pid)));
  for (const pid of ended) rmSync(join(folder, pid), { force: true });
  return others.length > ended.length;
}

export function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // The process lives, but under another account.
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
