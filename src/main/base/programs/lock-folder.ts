import { mkdirSync, rmSync, statSync } from "node:fs";
import { codeOf } from "../files/whole-file.ts";

const WAIT_MS = 2000;
const STALE_MS = 10_000;
const STEP_MS = 10;

/**
 * For an agent's command that reads, changes and writes one small file. It blocks while it waits, and after two seconds
 * works without the lock: a change that is lost now and then is better than an agent that is stuck.
 */
export function withLockFolder<Result>(file: string, work: () => Result): Result {
  const lock = `${file}.lock`;
  const isHeld = take(lock);
  try {
    return work();
  } finally {
    if (isHeld) rmSync(lock, { recursive: true, force: true });
  }
}

function take(lock: string): boolean {
  for (const end = Date.now() + WAIT_MS; Date.now() < end; ) {
    try {
      mkdirSync(lock);
      return true;
    } catch (error) {
      if (codeOf(error) !== "EEXIST") return false;
    }
    const takenAt = statSync(lock, { throwIfNoEntry: false })?.mtimeMs;
    if (takenAt && Date.now() - takenAt > STALE_MS) rmSync(lock, { recursive: true, force: true });
    else Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, STEP_MS);
  }
  return false;
}
