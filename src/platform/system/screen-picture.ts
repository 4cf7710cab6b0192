/** A picture of a whole display, taken by the system's own program. */
import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Os, Rect } from "../desktop.ts";

const CAPTURE_MS = 10_000;

type Run = (program: string, words: string[]) => Promise<unknown>;

const runProgram: Run = (program, words) => promisify(execFile)(program, words, { timeout: CAPTURE_MS });

/**
 * A PNG in the display's own pixels. Only macOS has such a program for certain. `top` is a folder that no agent in a
 * sandbox may write to, since another agent may be shown the picture.
 */
export async function screenPicture(
  os: Os,
  bounds: Rect,
  top: string,
  run = runProgram,
): Promise<Uint8Array> {
  if (os !== "darwin") throw new Error("Tamsel can take a picture of the screen only on a Mac.");
  const folder = await mkdtemp(join(top, "screen-"));
  try {
    const file = join(folder, "screen.png");
    const { x, y, width, height } = bounds;
    await run("/usr/sbin/screencapture", ["-x", "-t", "png", `-R${x},${y},${width},${height}`, file]);
    return await readFile(file);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
