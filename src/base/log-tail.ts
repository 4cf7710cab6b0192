import { open } from "node:fs/promises";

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
