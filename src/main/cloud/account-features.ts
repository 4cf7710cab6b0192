/** What an admin has turned on for the account. Kept on disk too, so that it is there at launch and while offline. */
import { join } from "node:path";
import type { AccountUser } from "../../common/contract/records/app.ts";
import { fieldsOf, isFields, jsonOf } from "../../common/rules/loose-json.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { AccountFeatures } from "../base/account.ts";
import type { Clock } from "../base/clock.ts";
import { readJsonFile, writeWhole } from "../base/files/whole-file.ts";
import { attempt } from "../base/thrown.ts";

export interface FeatureCache {
  /** Null until the cloud has named the features of the account that is signed in now. */
  getFeatures(): AccountFeatures | null;
  store(features: AccountFeatures): void;
  /** Called when the account changes. */
  resetCaches(): void;
  readonly onFeaturesChanged: Listen<[]>;
}

export function createFeatureCache(parts: {
  dataDir: string;
  clock: Clock;
  currentUser(): AccountUser | null;
}): FeatureCache {
  const file = join(parts.dataDir, "account-features.json");
  const changed = new Signal<[]>();
  let held: { owner: unknown; features: AccountFeatures } | null = null;

  function currentOwner(): string {
    const user = parts.currentUser();
    return (user?.sub || user?.email || "").trim().toLowerCase();
  }

  function read(): typeof held {
    const found = readJsonFile(file);
    const { owner, features } = fieldsOf(found.state === "read" && found.value);
    return isFields(features) ? { owner, features } : null;
  }

  function getFeatures(): AccountFeatures | null {
    const owner = currentOwner();
    if (!owner) return null;
    held ??= read();
    return held?.owner === owner ? held.features : null;
  }

  return {
    getFeatures,
    store(features) {
      const isNews = jsonOf(features) !== jsonOf(getFeatures());
      held = { owner: currentOwner(), features };
      // Where it can't be written, the copy in memory serves this run.
      attempt(() =>
        writeWhole(file, JSON.stringify({ ...held, at: parts.clock.now() }), { ownerOnly: true }),
      );
      if (isNews) changed.emit();
    },
    resetCaches() {
      if (!held) return;
      held = null;
      changed.emit();
    },
    onFeaturesChanged: changed.listen,
  };
}
