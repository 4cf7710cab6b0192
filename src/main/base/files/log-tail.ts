import { open } from "node:fs/promises";
import { join } from "node:path";
import type { Host } from "../host.ts";

/**
 * Where to look for logs, in this order, until there are some. An installed app may have replaced an earlier product,
 * and a run from the source that found no folder for its own logs still has those of the runs before it.
 */
export function logFolders({ logDir, home, desktop }: Pick<Host, "logDir" | "home" | "desktop">): string[] {
  const { isPackaged } = desktop.app;
  if (logDir && !isPackaged) return [logDir];
  const older = join(home, "Library", "Logs", isPackaged ? "ZenPod" : "Tamsel Dev");
  return logDir ? [logDir, older] : [older];
}

/** The last whole lines of a file. Empty when there is none that can be read. */
export async function readTail(path: string, mostBytes: number): Promise<string> {
  const file = await open(path).catch(() => null);
  if (!file) return "";
  try {
    const status = await file.stat();
    if (!status.isFile()) return "";
    const length = Math.min(status.size, mostBytes);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, status.size - length);
    const text = buffer.toString("utf8", 0, bytesRead);
    // A line that was cut may have lost the very word that marks it as private.
    return status.size > length ? text.replace(/^[^\n]*\n?/, "") : text;
  } catch {
    return "";
  } finally {
    await file.close();
  }
}
