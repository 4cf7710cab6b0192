/** The two locks by which copies of the app share a chat: one for the length of a turn, one for each write. */
import { statSync } from "node:fs";
import { basename } from "node:path";
import { setTimeout } from "node:timers/promises";
import { takeLock, type Unlock } from "../../base/programs/process-lock.ts";
import { attempt } from "../../base/thrown.ts";
import { projectOf } from "./chat-file-write.ts";

const WRITE_PATIENCE_MS = 5000;
const WRITE_POLL_MS = 5;

/** Null while another copy holds it. */
export function lockTurn(file: string): Promise<Unlock | null> {
  return takeLock(`turn ${fileId(file)}`);
}

/**
 * Keeps other copies of the app from writing a file between the check of its stamp and its replacement. A
 * copy that was suspended in the middle of a write must not hold up the others for ever. So after a while
 * they write without the lock, and rely on the stamp.
 */
export async function lockWrite(file: string): Promise<Unlock> {
  const name = `write ${fileId(file)}`;
  for (let waited = 0; waited < WRITE_PATIENCE_MS; waited += WRITE_POLL_MS) {
    const unlock = await takeLock(name);
    if (unlock) return unlock;
    await setTimeout(WRITE_POLL_MS);
  }
  return () => {};
}

/** Names a chat's file alike by whichever path its project is reached. */
function fileId(file: string): string {
  const project = attempt(() => statSync(projectOf(file), { bigint: true }));
  return project ? `${project.dev}:${project.ino} ${basename(file)}` : file;
}
