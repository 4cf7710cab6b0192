/**
 * An agent takes a file only as a path, which its model writes out again. So what has no path gets one here, and what
 * has a name that a model would misspell gets a plain second one.
 */
import { constants } from "node:fs";
import { copyFile, link, lstat, mkdir, readdir, realpath, rm, stat, symlink } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Clock } from "../base/clock.ts";

const PLAIN_NAME = /^[\x20-\x7e]+$/;
const KEEP_MS = 24 * 60 * 60 * 1000;

/** Turns any name into one that is safe on every disk and that a model copies without a mistake. */
export function plainName(name: string): string {
  const plain = name
    .replaceAll(/[^\w.-]/g, "-")
    .slice(-60)
    .replace(/^-+/, "");
  // Of a name in another script only the ending may be left, which would be a hidden file of no kind.
  return plain.startsWith(".") && !name.startsWith(".") ? `drop${plain}` : plain || "drop.png";
}

/**
 * Its functions throw what the disk says. The folder must be one that no agent's sandbox may write to, or an agent could
 * change what another one is shown.
 */
export function createDropFolder(folder: string, clock: Clock) {
  let lastStamp = 0;

  async function newPath(name: string): Promise<string> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await sweep(folder, clock.now() - KEEP_MS);
    // No stamp is used twice, since two names in another script can have the same plain form.
    lastStamp = Math.max(clock.now(), lastStamp + 1);
    return join(folder, `${lastStamp}-${plainName(name)}`);
  }

  return {
    /** The path for a new file in the folder. The file is removed after a day. */
    newPath,

    /**
     * Gives a file a plain second name by a link, so that an edit reaches the file itself. When only its
     * folders have odd names, the link is to its folder. It then also holds for programs that save by putting
     * a new file in the old one's place.
     */
    async stage(source: string): Promise<string> {
      const file = await realpath(source);
      if (!(await stat(file)).isFile()) throw new Error("That is not a file.");
      const name = basename(file);
      const path = await newPath(name);
      if (PLAIN_NAME.test(name) && (await linked(dirname(file), path, "junction"))) return join(path, name);
      if (await linked(file, path, "file")) return path;
      // Windows lets few users make symbolic links, and a hard link needs the same disk. Else it is a copy.
      await link(file, path).catch(() => copyFile(file, path, constants.COPYFILE_EXCL));
      return path;
    },
  };
}

async function linked(target: string, path: string, type: "junction" | "file"): Promise<boolean> {
  return symlink(target, path, type).then(
    () => true,
    () => false,
  );
}

/** Goes by the time in a name, since a link has the age of the file that it names. */
async function sweep(folder: string, before: number): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    const madeAt = /^\d+(?=-)/.exec(name)?.[0] ?? (await lstat(path).catch(() => null))?.mtimeMs;
    if (Number(madeAt) < before) await rm(path).catch(() => {});
  }
}
