/**
 * A lock among all copies of the app that one user runs on this computer. The system frees it when its process ends, so
 * a copy that was killed leaves nothing locked. No file in a project or a data folder has a say in it.
 */
import { createHash } from "node:crypto";
import { lstatSync, mkdirSync } from "node:fs";
import { createServer } from "node:net";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { Os } from "../../../platform/desktop.ts";
import { lockFile } from "../../../platform/file-lock.ts";
import { codeOf } from "../files/whole-file.ts";
import { hostOs } from "../system.ts";
import { attempt } from "../thrown.ts";

export type Unlock = () => void;

/** Null while somebody holds it. Where nothing can be locked at all, the caller goes on as if it held the lock. */
export async function takeLock(name: string, os: Os = hostOs()): Promise<Unlock | null> {
  const id = `tamsel-lock-${createHash("sha256").update(name).digest("hex").slice(0, 24)}`;
  return os === "win32" ? listenAt(`\\\\.\\pipe\\${id}`) : lockOwnFile(id);
}

/**
 * No socket will do here. On Linux its name can be taken by any user of the computer, who would then keep this one out of
 * their own chats. On a Mac it is a file that a killed copy leaves behind, and of two copies that clear it away, the second
 * takes away the first one's. So the lock is one on a file that only its user can open.
 */
function lockOwnFile(id: string): Unlock | null {
  try {
    return lockFile(join(lockFolder(), id));
  } catch {
    return () => {};
  }
}

/** Another user may have taken the name in the folder that all share, which then is no place for a lock. */
function lockFolder(): string {
  const user = process.getuid?.();
  const folder = join(tmpdir(), `tamsel-locks-${user}`);
  const look = () => lstatSync(folder, { throwIfNoEntry: false });
  // Another copy may be quicker, or another user. Who it was shows below.
  if (!look()) attempt(() => mkdirSync(folder, { mode: 0o700 }));
  const found = look();
  if (found?.isDirectory() && found.uid === user && (found.mode & 0o077) === 0) return folder;
  const ownFolder = join(homedir(), ".cache", "tamsel-locks");
  mkdirSync(ownFolder, { recursive: true, mode: 0o700 });
  return ownFolder;
}

function listenAt(socket: string): Promise<Unlock | null> {
  const server = createServer((call) => call.destroy()).unref();
  return new Promise((resolve) => {
    server.on("error", (error) => resolve(codeOf(error) === "EADDRINUSE" ? null : () => {}));
    server.listen(socket, () => resolve(() => void server.close()));
  });
}
