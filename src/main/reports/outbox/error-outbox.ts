/**
 * Error reports on their way to the people who mend the app. While the user doesn't share them, none is kept, and none
 * is sent. Nothing here throws, and nobody waits for it.
 */
import { createHash, randomUUID } from "node:crypto";
import { chmod, copyFile, mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import {
  type Fields,
  fieldsOf,
  isFields,
  numberOf,
  parseJson,
  textOf,
} from "../../../common/rules/loose-json.ts";
import {
  normalizeStack,
  type Places,
  sanitizeLog,
  sanitizeRecord,
  sanitizeString,
} from "../../../common/rules/reports/scrubbing.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { ErrorReport, ErrorReporter } from "../../base/error-reports.ts";
import { readTail } from "../../base/files/log-tail.ts";
import { writeWholeAside } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";

const MOST_REPORTS = 50;
const MOST_BYTES = 25 * 1024 * 1024;
export const MOST_DUMP_BYTES = 20 * 1024 * 1024;
const MOST_BREADCRUMBS = 200;
const MOST_LOG_BYTES = 128 * 1024;
const MOST_LOG_CHARS = 20_000;
/** A page that fails again and again must not have the logs read each time. */
const LOGS_FRESH_MS = 5000;
const REPEAT_MS = 60_000;
const FIRST_RETRY_MS = 30_000;
const MOST_DOUBLINGS = 8;
export const IMPORTS_NAME = "crash-imports.json";

export interface StoredReport extends Fields {
  reportId: string;
  fingerprint: string;
  occurrenceCount: number;
}

export interface ErrorOutboxParts {
  folder: string;
  clock: Clock;
  places: Places;
  /** A log is read in the first one that has it. */
  logFolders: readonly string[];
  /** Asked at every step, so it must answer from memory. */
  isShared(): boolean;
  /** The state of the app, for a new report. */
  context(): Fields;
  /** Tells product analytics, which knows nothing else of an error. */
  count(isFatal: boolean): void;
  /** Rejects when the report did not arrive. */
  upload(report: StoredReport, dump: string | null, signal: AbortSignal): Promise<unknown>;
}

interface Entry {
  id: string;
  fingerprint: string;
  createdAt: number;
  bytes: number;
  attempts: number;
  nextAttemptAt: number;
  /** How often the error has come again since the report's file was written. */
  repeats: number;
  lastOccurredAt: string;
}

export interface ErrorOutbox extends ErrorReporter {
  capture(report: ErrorReport & { occurredAt?: string }, dump?: string): void;
  breadcrumb(event: string, data: Fields): void;
  /** Sends what is due. One pass runs at a time. */
  flush(): Promise<void>;
  /** Called after the user has changed the switch for sharing reports, so `isShared` tells the new value. */
  sharingChanged(isShared: boolean): Promise<void>;
  /** Resolves when all that was captured is on the disk. */
  settled(): Promise<unknown>;
  /** Resolves when nothing here touches the disk any more. */
  close(): Promise<void>;
}

export function createErrorOutbox(parts: ErrorOutboxParts): ErrorOutbox {
  const { folder, clock, places, isShared } = parts;
  const entries = new Map<string, Entry>();
  /** When an error was last counted while nothing was shared. */
  const countedWhileOff = new Map<string, number>();
  let breadcrumbs: Fields[] = [];
  let work: Promise<unknown> = Promise.resolve();
  let opened: Promise<void> | undefined;
  let logs: { readAt: number; texts: Promise<Fields> } | undefined;
  let flushing: Promise<void> | undefined;
  let uploading: AbortController | undefined;
  let cancelFlush: CancelTimer | undefined;
  let isClosed = false;

  const fileOf = (id: string) => join(folder, `${id}.json`);
  const dumpOf = (id: string) => join(folder, `${id}.dmp`);

  /** Runs steps one after another, so that no two touch a file at once. A full disk costs only the report. */
  function inTurn(step: () => Promise<unknown>): Promise<unknown> {
    work = work.then(step).catch(() => {});
    return work;
  }

  function capture(given: ErrorReport & { occurredAt?: string }, dump?: string): void {
    const report = sanitizeRecord(given, places);
    const fingerprint = fingerprintOf(report);
    const now = clock.now();
    const isFatal = report.severity === "fatal";
    if (!isShared()) {
      countWhileOff(fingerprint, now, isFatal);
      return;
    }
    const occurredAt = textOf(report.occurredAt) || new Date(now).toISOString();
    const known = [...entries.values()].find(
      (entry) => entry.fingerprint === fingerprint && now - entry.createdAt <= REPEAT_MS,
    );
    if (known) {
      known.repeats += 1;
      known.lastOccurredAt = occurredAt;
      return;
    }

    const id = randomUUID();
    const entry = { id, fingerprint, createdAt: now, bytes: 0, attempts: 0, nextAttemptAt: 0, repeats: 0 };
    entries.set(id, { ...entry, lastOccurredAt: occurredAt });
    const context = sanitizeRecord(attempt(parts.context) ?? {}, places);
    const trail = breadcrumbs;
    parts.count(isFatal);
    void inTurn(async () => {
      await open();
      const hasMinidump = dump !== undefined && (await keepDump(dump, id));
      const stored: StoredReport = {
        schemaVersion: 1,
        reportId: id,
        fingerprint,
        occurredAt,
        lastOccurredAt: occurredAt,
        capturedAt: new Date(now).toISOString(),
        occurrenceCount: 1,
        source: textOf(report.source).slice(0, 80) || "unknown",
        severity: textOf(report.severity).slice(0, 32) || "error",
        name: textOf(report.name).slice(0, 160) || "Error",
        message: textOf(report.message).slice(0, 65_536),
        stack: textOf(report.stack),
        details: fieldsOf(report.details),
        breadcrumbs: trail,
        context,
        logs: await readLogs(),
        ...(hasMinidump && { hasMinidump }),
      };
      await write(entries.get(id), stored);
      await prune();
    });
    cancelFlush ??= clock.after(0, () => {
      cancelFlush = undefined;
      void flush();
    });
  }

  function countWhileOff(fingerprint: string, now: number, isFatal: boolean): void {
    const last = countedWhileOff.get(fingerprint);
    if (last !== undefined && now - last <= REPEAT_MS) return;
    countedWhileOff.set(fingerprint, now);
    if (countedWhileOff.size > 200) countedWhileOff.delete(countedWhileOff.keys().next().value!);
    parts.count(isFatal);
  }

  function readLogs(): Promise<Fields> {
    if (!logs || clock.now() - logs.readAt > LOGS_FRESH_MS) logs = { readAt: clock.now(), texts: readBoth() };
    return logs.texts;
  }

  async function readBoth(): Promise<Fields> {
    async function tail(name: string): Promise<string> {
      for (const logFolder of parts.logFolders) {
        const text = await readTail(join(logFolder, name), MOST_LOG_BYTES);
        if (text) return sanitizeLog(text, places).slice(-MOST_LOG_CHARS);
      }
      return "";
    }
    return { backend: await tail("backend.log"), timing: await tail("timing.log") };
  }

  async function keepDump(path: string, id: string): Promise<boolean> {
    const status = await stat(path).catch(() => null);
    if (!status?.isFile() || status.size < 1 || status.size > MOST_DUMP_BYTES) return false;
    try {
      await copyFile(path, dumpOf(id));
      await chmod(dumpOf(id), 0o600);
      return true;
    } catch {
      // A disk without room for the dump may still take the report.
      await rm(dumpOf(id), { force: true });
      return false;
    }
  }

  /** Writes a report, unless it was dropped while its write waited. */
  async function write(entry: Entry | undefined, report: StoredReport): Promise<void> {
    if (!entry || !isShared()) return;
    const { id, createdAt, attempts, nextAttemptAt } = entry;
    const attachmentFile = report.hasMinidump ? `${id}.dmp` : null;
    const text = JSON.stringify({ report, attachmentFile, createdAt, attemptCount: attempts, nextAttemptAt });
    await writeWholeAside(fileOf(id), text);
    const dump = report.hasMinidump ? await stat(dumpOf(id)).catch(() => null) : null;
    entry.bytes = Buffer.byteLength(text) + (dump?.size ?? 0);
  }

  /** Reads the reports of the last run. Files without a readable report are deleted, dumps above all. */
  function open(): Promise<void> {
    opened ??= readFolder().catch(() => {});
    return opened;
  }

  async function readFolder(): Promise<void> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    for (const name of await readdir(folder)) {
      const id = name.replace(/\.json$/, "");
      if (name === IMPORTS_NAME || entries.has(name.slice(0, 36))) continue;
      if (id === name) continue;
      const text = await readFile(fileOf(id), "utf8").catch(() => "");
      const { report, createdAt, attemptCount, nextAttemptAt } = fieldsOf(parseJson(text));
      if (!isFields(report)) continue;
      const dump = await stat(dumpOf(id)).catch(() => null);
      entries.set(id, {
        id,
        fingerprint: textOf(report.fingerprint),
        createdAt: numberOf(createdAt),
        bytes: text.length + (dump?.size ?? 0),
        attempts: numberOf(attemptCount),
        nextAttemptAt: numberOf(nextAttemptAt),
        repeats: 0,
        lastOccurredAt: textOf(report.lastOccurredAt),
      });
    }
    for (const name of await readdir(folder))
      if (name !== IMPORTS_NAME && !entries.has(name.replace(/\.(?:json|dmp)$/, "")))
        await rm(join(folder, name), { force: true });
    await prune();
  }

  const oldestFirst = () => [...entries.values()].sort((one, other) => one.createdAt - other.createdAt);

  async function prune(): Promise<void> {
    let bytes = oldestFirst().reduce((sum, entry) => sum + entry.bytes, 0);
    for (const entry of oldestFirst()) {
      if (entries.size <= MOST_REPORTS && bytes <= MOST_BYTES) return;
      bytes -= entry.bytes;
      await remove(entry.id);
    }
  }

  async function remove(id: string): Promise<void> {
    entries.delete(id);
    await rm(dumpOf(id), { force: true });
    await rm(fileOf(id), { force: true });
  }

  function flush(): Promise<void> {
    if (isClosed || !isShared()) return flushing ?? Promise.resolve();
    flushing ??= inTurn(open)
      .then(sendDue)
      .catch(() => {})
      .finally(() => {
        flushing = undefined;
      });
    return flushing;
  }

  /** Also sends reports that come in the meantime, which would otherwise wait for an hour. */
  async function sendDue(): Promise<void> {
    for (;;) {
      // The next report may still be on its way to the disk.
      await work;
      if (isClosed || !isShared()) return;
      const due = oldestFirst().find(({ nextAttemptAt }) => nextAttemptAt <= clock.now());
      if (!due) return;
      await send(due);
    }
  }

  /** The stored report with its repeats added. The entry then counts anew. */
  async function read(entry: Entry): Promise<StoredReport | null> {
    const text = await readFile(fileOf(entry.id), "utf8").catch(() => "");
    const { report } = fieldsOf(parseJson(text));
    if (!isFields(report)) return null;
    const occurrenceCount = numberOf(report.occurrenceCount) + entry.repeats;
    entry.repeats = 0;
    return { ...(report as StoredReport), occurrenceCount, lastOccurredAt: entry.lastOccurredAt };
  }

  async function saveRepeats(): Promise<void> {
    for (const entry of entries.values()) {
      const report = entry.repeats > 0 && (await read(entry));
      if (report) await write(entry, report);
    }
  }

  async function send(entry: Entry): Promise<void> {
    const { id } = entry;
    const report = await read(entry);
    if (!report) return void (await inTurn(() => remove(id)));
    // The user may have said no while the file was read.
    if (!isShared()) return;
    uploading = new AbortController();
    const { signal } = uploading;
    // The upload may be in a step that can't be ended, such as a session's renewal. A quit doesn't wait.
    const aborted = new Promise<never>((_, reject) => {
      signal.addEventListener("abort", () => reject(signal.reason));
    });
    // If the outbox was closed during that read, the report is only written again, with its repeats.
    if (isClosed) uploading.abort();
    try {
      await Promise.race([aborted, parts.upload(report, report.hasMinidump ? dumpOf(id) : null, signal)]);
      await inTurn(() => remove(id));
    } catch {
      entry.attempts = Math.min(entry.attempts + 1, 20);
      entry.nextAttemptAt = clock.now() + FIRST_RETRY_MS * 2 ** Math.min(entry.attempts - 1, MOST_DOUBLINGS);
      await inTurn(() => write(entries.get(id), report));
    } finally {
      uploading = undefined;
    }
  }

  return {
    capture,
    flush,
    breadcrumb(event, data) {
      if (!isShared()) return;
      const at = new Date(clock.now()).toISOString();
      const crumb = {
        at,
        event: sanitizeString(event, places).slice(0, 100),
        data: sanitizeRecord(data, places),
      };
      // Reports hold the list as it was, so it is never changed.
      breadcrumbs = [...breadcrumbs, crumb].slice(-MOST_BREADCRUMBS);
    },
    async sharingChanged(isNowShared) {
      // Crashes from before the user's yes are never sent. While sharing is off the time lies in the far
      // future, so that this holds even if a full disk doesn't take the time of the yes.
      const notBefore = isNowShared ? clock.now() : Number.MAX_SAFE_INTEGER;
      if (!isNowShared) {
        uploading?.abort();
        breadcrumbs = [];
        entries.clear();
        await inTurn(async () => {
          for (const name of await readdir(folder))
            if (name !== IMPORTS_NAME) await rm(join(folder, name), { force: true });
        });
      }
      await inTurn(async () => {
        const imports = join(folder, IMPORTS_NAME);
        const known = fieldsOf(parseJson(await readFile(imports, "utf8").catch(() => "")));
        await writeWholeAside(imports, JSON.stringify({ ...known, notBefore }));
      });
    },
    settled: () => work,
    async close() {
      isClosed = true;
      cancelFlush?.();
      uploading?.abort();
      // If this ends an upload, its report is written once more, with the time of the next try.
      await flushing;
      await inTurn(saveRepeats);
    },
  };

  /** The message counts only without a stack, since a file's name in it would make two errors of one. */
  function fingerprintOf(report: Fields): string {
    const stack = normalizeStack(textOf(report.stack) || textOf(report.message));
    const source = textOf(report.source).slice(0, 80) || "unknown";
    const name = textOf(report.name).slice(0, 160) || "Error";
    return createHash("sha256").update([source, name, stack].join("\n")).digest("hex");
  }
}
