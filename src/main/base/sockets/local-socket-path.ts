import { createHash } from "node:crypto";
import { lstatSync, mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Os } from "../../../platform/desktop.ts";

/** What a socket's address holds, less its closing zero byte. Listening on a longer path fails. */
const MAX_PATH_BYTES = { darwin: 103, linux: 107 };

/**
 * Names the app's local listeners after its data folder, so that two accounts, or a development copy beside the
 * installed app, never share one.
 */
export function createLocalSocketPath({
  dataDir,
  os,
  tempDir = tmpdir(),
}: {
  dataDir: string;
  os: Os;
  tempDir?: string;
}): (name: string) => string {
  if (os === "win32") {
    // Windows takes paths that differ only in letter case for the same folder.
    const prefix = `\\\\.\\pipe\\tamsel-${shortHash(dataDir.toLowerCase())}-`;
    return (name) => prefix + name;
  }

  const fits = (socket: string) => Buffer.byteLength(socket) <= MAX_PATH_BYTES[os];
  const shortFolder = path.posix.join(tempDir, `tamsel-${shortHash(dataDir)}`);
  return (name) => {
    const plain = path.posix.join(dataDir, name);
    if (fits(plain)) return plain;
    const short = path.posix.join(shortFolder, name);
    return fits(short) && makePrivateFolder(shortFolder) ? short : plain;
  };
}

function shortHash(text: string): string {
  return createHash("sha256").update(text).digest("hex").slice(0, 16);
}

/**
 * The temporary folder may be open to every account and the name can be guessed, so a folder that someone else made,
 * or can write to, is refused: its owner could answer in the app's place.
 */
function makePrivateFolder(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const found = lstatSync(folder);
    return found.isDirectory() && found.uid === process.getuid?.() && (found.mode & 0o077) === 0;
  } catch {
    return false;
  }
}
