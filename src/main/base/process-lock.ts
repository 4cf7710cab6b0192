/**
 * A lock among all copies of the app on this computer. It is a listening socket, which the system closes with its
 * process, so a copy that was killed leaves nothing locked. No file in a project or a data folder has a say in it.
 */
import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Os } from "../../platform/desktop.ts";
import { hostOs } from "./system.ts";
import { codeOf } from "./whole-file.ts";

export type Unlock = () => void;

/** Null while somebody holds it. Where no socket can be opened at all, the caller goes on as if it held the lock. */
export async function takeLock(name: string, os: Os = hostOs()): Promise<Unlock | null> {
  const id = `tamsel-lock-${createHash("sha256").update(name).digest("hex").slice(0, 24)}`;
  if (os === "win32") return listenAt(`\\\\.\\pipe\\${id}`);
  if (os === "linux") return listenAt(`\0${id}`);

  // A Mac's sockets are files, and the file of a killed copy stays. Its temporary folder is the user's own.
  const socket = join(tmpdir(), id);
  const unlock = await listenAt(socket);
  if (unlock || (await isListening(socket))) return unlock;
  rmSync(socket, { force: true });
  return listenAt(socket);
}

function listenAt(socket: string): Promise<Unlock | null> {
  const server = createServer((call) => call.destroy()).unref();
  return new Promise((resolve) => {
    server.on("error", (error) => resolve(codeOf(error) === "EADDRINUSE" ? null : () => {}));
    server.listen(socket, () => resolve(() => void server.close()));
  });
}

function isListening(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const call = connect(socket, () => {
      call.destroy();
      resolve(true);
    });
    call.on("error", () => resolve(false));
  });
}
