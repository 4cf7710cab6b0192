/**
 * Each top-level project has a cookie store of its own. At its first use it gets the cookies of the shared
 * store, which all tabs once used, so that nobody is signed out. They are copied only once, even if that
 * fails.
 */

import { fieldsOf, listOf } from "../../../common/rules/loose-json.ts";
import {
  isPreviewPartition,
  LEGACY_PARTITION,
  partitionFor,
} from "../../../common/rules/projects/agent-place.ts";
import type { WebViews } from "../../../platform/web-view.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";

export interface CookieStores {
  /** Resolves once the store may load pages. It never rejects. */
  ready(partition: string): Promise<void>;
  /** Deletes the stores of these projects. The shared one is never touched. */
  forget(projectIds: string[]): Promise<void>;
  /** Whether the store is just being deleted with its project, which closes its pages. */
  isClearing(partition: string): boolean;
}

/** A partition's name as the desktop takes it. */
export const storeOf = (partition: string) => partition.replace(/^persist:/, "");

export function createCookieStores(
  file: string,
  views: Pick<WebViews, "copyCookies" | "clear">,
): CookieStores {
  const found = readJsonFile(file);
  const filled = new Set(
    listOf(found.state === "read" && fieldsOf(found.value).copied).filter(isPreviewPartition),
  );
  const filling = new Map<string, Promise<void>>();
  const clearing = new Set<string>();

  async function fill(partition: string): Promise<void> {
    await views.copyCookies(storeOf(LEGACY_PARTITION), storeOf(partition)).catch(() => {});
    filled.add(partition);
    filling.delete(partition);
    save();
  }

  function save(): void {
    // After a failure, the next save writes the whole list.
    attempt(() => writeWhole(file, JSON.stringify({ version: 1, copied: [...filled] })));
  }

  return {
    async ready(partition) {
      if (partition === LEGACY_PARTITION || filled.has(partition)) return;
      if (!filling.has(partition)) filling.set(partition, fill(partition));
      await filling.get(partition);
    },
    isClearing: (partition) => clearing.has(partition),
    async forget(projectIds) {
      // Also stores that aren't in the list. If the list was lost, a deleted project's logins must still go.
      for (const partition of projectIds.map(partitionFor).filter((name) => name !== LEGACY_PARTITION)) {
        clearing.add(partition);
        await views.clear(storeOf(partition)).catch(() => {});
        clearing.delete(partition);
        if (filled.delete(partition)) save();
      }
    },
  };
}
