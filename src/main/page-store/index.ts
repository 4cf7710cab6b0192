/**
 * A flushed copy of the page store's keys that can't be made again. The browser drops its whole store when it finds
 * it damaged, or starts on a full disk. Which keys are kept is the page's to say: `pages/shared/kept-keys.ts`.
 */
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { zpDash } from "../../common/contract/app.ts";
import type { KeptKey } from "../../common/contract/records/page-store.ts";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import type { CancelTimer } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import { showNonblockingError } from "../base/error-reports.ts";
import type { Host } from "../base/host.ts";
import { openStoreFile } from "../base/store-file.ts";
import { codeOf } from "../base/whole-file.ts";

const STORE_FILE = "page-store.json";
const RETRY_MS = 10_000;

export interface PageStoreCopy extends Domain {
  /** A kept key's text as the page last wrote it. */
  textOf(name: string): string | null;
}

export function createPageStoreCopy({ dataDir, clock, desktop, errors }: Host): PageStoreCopy {
  let failure: unknown;
  let cancelRetries: CancelTimer | undefined;
  const file = openStoreFile({
    file: join(dataDir, STORE_FILE),
    field: "keys",
    flush: true,
    report(source, error) {
      failure = error;
      if (!cancelRetries) errors.reportError(source, error);
    },
  });
  const keys = new Map(usableKeys(file.read(), revivedKey));

  function keep(sent: unknown): void {
    const newer = usableKeys(fieldsOf(sent), sentKey).filter(
      ([name, { revision }]) => revision > (keys.get(name)?.revision ?? 0),
    );
    for (const [name, key] of newer) keys.set(name, key);
    const hasFailedBefore = Boolean(cancelRetries);
    // A box, because a toast would give way to the next one, and a new project brings its own.
    if (!save() && !hasFailedBefore)
      showNonblockingError(desktop.dialog, "Your projects could not be saved", whyNotKept(failure, dataDir));
  }

  function save(): boolean {
    const stored = [...keys].map(([name, key]) => [name, { ...key, checksum: checksumOf(key) }]);
    const isSaved = file.write(Object.fromEntries(stored));
    if (isSaved) cancelRetries?.();
    cancelRetries = isSaved ? undefined : (cancelRetries ?? clock.every(RETRY_MS, save));
    return isSaved;
  }

  return {
    textOf: (name) => keys.get(name)?.text ?? null,

    operations(registry) {
      // A script and not a request: the page has it before its own first line runs, and waits for nothing.
      desktop.files.provideData("keptKeys", () => Object.fromEntries(keys));
      registry.onNotice(zpDash.members.keepKeys, (_, sent) => keep(sent));
    },
    // The user has been told of the failure, and it doesn't keep the app open.
    quitSteps: { save: { lastTry: () => cancelRetries && save() } },
  };
}

function usableKeys(fields: Fields, read: (key: Fields) => KeptKey | null): [string, KeptKey][] {
  return Object.entries(fields).flatMap(([name, value]) => {
    const key = read(fieldsOf(value));
    return key ? [[name, key]] : [];
  });
}

function sentKey({ text, revision }: Fields): KeptKey | null {
  const isText = typeof text === "string" || text === null;
  return isText && Number.isSafeInteger(revision) ? { text, revision: Number(revision) } : null;
}

/** A key that was damaged in the file counts as the oldest, so it fills only a store that has lost its own. */
function revivedKey(stored: Fields): KeptKey | null {
  const key = sentKey(stored);
  return key && stored.checksum !== checksumOf(key) ? { ...key, revision: 0 } : key;
}

function checksumOf({ text, revision }: KeptKey): number {
  return crc32(JSON.stringify([text, revision]));
}

function whyNotKept(error: unknown, dataDir: string): string {
  const code = codeOf(error);
  return code === "ENOSPC" || code === "EDQUOT"
    ? "The disk is full. Free some space before you quit Tamsel."
    : `Check that Tamsel can write in ${dataDir} (${code || "error"}).`;
}
