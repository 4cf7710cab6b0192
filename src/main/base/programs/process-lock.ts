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
 * Locks a file that only its user can open. A socket, as on Windows, won't do here. On Linux any user of the
 * computer could take its name, and keep this one out of their own chats. On a Mac it is a file that a killed
 * copy leaves behind. If two copies cleared it away at once, the second would remove the first one's new
 * socket.
 */
function lockOwnFile(id: string): Unlock | null {
  try {
    return lockFile(join(lockFolder(), id));
  } catch {
    return () => {};
  }
}

/**
 * The folder for the locks. It is in the system's temporary folder, or in the user's home if somebody else
 * has taken the name there.
 */
function lockFolder(): string {
  const user = process.getuid?.();
  const folder = join(tmpdir(), `tamsel-locks-${user}`);
  const look = () => lstatSync(folder, { throwIfNoEntry: false });
  // Another copy of the app may make the folder first, or another user. The check below tells them apart.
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
