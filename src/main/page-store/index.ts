/**
 * A flushed copy of the page store's keys that can't be made again. The browser drops its whole store when it finds
 * it damaged, or can't write it on a full disk, and tells nobody. Which keys are kept is the page's to say: `pages/shared/kept-in-store.ts`.
 */
import { join } from "node:path";
import { zpDash } from "../../common/contract/app.ts";
import type { KeptKey } from "../../common/contract/records/page-store.ts";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import type { CancelTimer } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import { showNonblockingError } from "../base/error-reports.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import { codeOf } from "../base/files/whole-file.ts";
import type { Host } from "../base/host.ts";

const STORE_FILE = "page-store.json";
const NOT_KEPT = "Your projects, drafts and unsent messages could not be saved";
/** The pause between two writes, since somebody who types changes a key at every press. */
const PAUSE_MS = 300;
const RETRY_MS = 10_000;
/** The page's store may bring a removed key back, so removals are kept. It is never many changes behind. */
const REMEMBERED_REMOVALS = 100;

export interface PageStoreCopy extends Domain {
  /** A kept key's text as the page last wrote it. */
  textOf(name: string): string | null;
}

export function createPageStoreCopy({ dataDir, clock, desktop, errors }: Host): PageStoreCopy {
  /** Why the last write failed. What it should have written is in memory only. */
  let failure: unknown;
  let isChanged = false;
  let lastWrite = Promise.resolve();
  let cancelSave: CancelTimer | undefined;
  const file = openStoreFile({
    file: join(dataDir, STORE_FILE),
    field: "keys",
    flush: true,
    report(source, error) {
      if (!failure) errors.reportError(source, error);
      failure = error;
    },
  });
  /** The kept keys, the last changed one at the end. */
  const keys = new Map(usableKeys(file.read()));
  failure = undefined;

  function keep(sent: unknown): void {
    const newer = usableKeys(fieldsOf(sent)).filter(
      ([name, { revision }]) => revision > (keys.get(name)?.revision ?? 0),
    );
    if (newer.length === 0) return;
    for (const [name, key] of newer) {
      keys.delete(name);
      keys.set(name, key);
    }
    const removed = [...keys].filter(([, { text }]) => text === null);
    for (const [name] of removed.slice(0, -REMEMBERED_REMOVALS)) keys.delete(name);
    isChanged = true;
    // A removed text is saved elsewhere now. What was half typed of it must not come back and be sent again.
    const hasRemoval = newer.some(([, { text }]) => text === null);
    if (cancelSave && !hasRemoval) return;
    // The first change is saved at once: the page shows it already, and a killed app must not lose it.
    void save();
    saveIn(PAUSE_MS);
  }

  /** Saves after a while. All changes until then wait for that, also while writes fail, unless a text is removed. */
  function saveIn(ms: number): void {
    cancelSave ??= clock.every(ms, save);
  }

  function save(): Promise<void> {
    cancelSave?.();
    cancelSave = undefined;
    lastWrite = lastWrite.then(write);
    return lastWrite;
  }

  async function write(): Promise<void> {
    if (!isChanged) return;
    isChanged = false;
    const hasFailedBefore = Boolean(failure);
    if (await file.writeAside(Object.fromEntries(keys))) {
      failure = undefined;
      return;
    }
    isChanged = true;
    saveIn(RETRY_MS);
    // A dialog and not a toast: the next toast would replace it, such as the one for a new project.
    if (!hasFailedBefore) showNonblockingError(desktop.dialog, NOT_KEPT, whyNotKept(failure, dataDir));
  }

  return {
    textOf: (name) => keys.get(name)?.text ?? null,

    operations(registry) {
      // A script and not a request: the page has it before its own first line runs, and waits for nothing.
      desktop.files.provideData("keptKeys", () => Object.fromEntries(keys));
      registry.onNotice(zpDash.members.keepKeys, (_, sent) => keep(sent));
    },

    quitSteps: {
      save: {
        // This may be the only copy of the user's words: no browser tells what its store couldn't write.
        async keys() {
          await save();
          if (failure) throw new Error(whyNotKept(failure, dataDir));
        },
      },
    },
  };
}

function usableKeys(fields: Fields): [string, KeptKey][] {
  return Object.entries(fields).flatMap(([name, value]) => {
    const { text, revision } = fieldsOf(value);
    const isText = typeof text === "string" || text === null;
    return isText && Number.isSafeInteger(revision) ? [[name, { text, revision: Number(revision) }]] : [];
  });
}

function whyNotKept(error: unknown, dataDir: string): string {
  const code = codeOf(error);
  return code === "ENOSPC" || code === "EDQUOT"
    ? `The disk of ${dataDir} is full. Free some space before you quit Tamsel.`
    : `Check that Tamsel can write in ${dataDir} (${code || "error"}).`;
}
