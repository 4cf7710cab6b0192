/**
 * Phones that the user has removed, until the relay has confirmed that it let them go. They are kept on disk, because
 * the relay may be out of reach for longer than the app runs, and would let them in again.
 */

import { openStoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";

export interface RemovedPhones {
  add(browserId: string): void;
  /** Called when the user has allowed the phone again. */
  forget(browserId: string): void;
  has(browserId: string): boolean;
  list(): string[];
  /** Forgets the removed phones that are not among those that the relay still approves. */
  confirm(approved: readonly string[]): void;
}

export function openRemovedPhones(file: string, report: ReportError): RemovedPhones {
  const store = openStoreFile({ file, field: "removed", report });
  const removed = new Set(Object.keys(store.read()));

  function keepOnly(holds: (browserId: string) => boolean): void {
    const before = removed.size;
    for (const browserId of removed) if (!holds(browserId)) removed.delete(browserId);
    if (removed.size !== before) save();
  }
  const save = () => store.write(Object.fromEntries([...removed].map((browserId) => [browserId, true])));

  return {
    add(browserId) {
      removed.add(browserId);
      save();
    },
    forget: (browserId) => keepOnly((kept) => kept !== browserId),
    has: (browserId) => removed.has(browserId),
    list: () => [...removed],
    confirm: (approved) => keepOnly((browserId) => approved.includes(browserId)),
  };
}
