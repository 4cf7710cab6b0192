/** `app-diagnostics.log`: one JSON line for each thing seen. A slow or full disk costs lines, and never holds up the app. */
import { appendFile, mkdir, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";

const MOST_LINE_BYTES = 16_384;
const MOST_QUEUED_BYTES = 256 * 1024;
const MOST_FILE_BYTES = 4 * 1024 * 1024;
const WRITE_MS = 1000;

export interface DiagnosticLog {
  write(event: string, fields?: Fields): void;
  close(): Promise<void>;
}

export interface DiagnosticLogOptions {
  /** Empty when no folder takes logs. */
  folder: string;
  clock: Clock;
  mostFileBytes?: number;
}

export function openDiagnosticLog({
  folder,
  clock,
  mostFileBytes = MOST_FILE_BYTES,
}: DiagnosticLogOptions): DiagnosticLog {
  if (!folder) return { write() {}, close: async () => {} };
  const file = join(folder, "app-diagnostics.log");
  let queue: string[] = [];
  let queuedBytes = 0;
  let dropped = 0;
  let size: number | undefined;
  let writing: Promise<void> | undefined;

  function write(event: string, fields: Fields = {}): void {
    const line = `${JSON.stringify({ at: new Date(clock.now()).toISOString(), pid: process.pid, event, ...fields })}\n`;
    const bytes = Buffer.byteLength(line);
    if (bytes > MOST_LINE_BYTES || queuedBytes + bytes > MOST_QUEUED_BYTES) {
      dropped += 1;
      return;
    }
    queue.push(line);
    queuedBytes += bytes;
  }

  async function flush(): Promise<void> {
    await writing;
    if (queue.length === 0 && dropped === 0) return;
    if (dropped > 0) queue.push(`${JSON.stringify({ event: "log-dropped", count: dropped })}\n`);
    const batch = queue;
    queue = [];
    queuedBytes = 0;
    dropped = 0;
    writing = append(batch.join("")).catch(() => {
      size = undefined;
      dropped += batch.length;
    });
    await writing;
  }

  async function append(text: string): Promise<void> {
    await mkdir(folder, { recursive: true });
    size ??= (await stat(file).catch(() => null))?.size ?? 0;
    const bytes = Buffer.byteLength(text);
    if (size > 0 && size + bytes > mostFileBytes) {
      await rm(`${file}.2`, { force: true });
      for (const [from, to] of [
        [`${file}.1`, `${file}.2`],
        [file, `${file}.1`],
      ] as const)
        await rename(from, to).catch(() => {});
      size = 0;
    }
    await appendFile(file, text, { mode: 0o600 });
    size += bytes;
  }

  const stop = clock.every(WRITE_MS, () => void flush());
  return {
    write,
    close() {
      stop();
      return flush();
    },
  };
}
