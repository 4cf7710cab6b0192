/** The check for a newer release: one at a time, whoever asks, and never a step back to an older one. */

import type { UpdateInfo } from "../../../common/contract/records/app.ts";
import type { Host } from "../../base/host.ts";
import { messageOf } from "../../base/page-registry.ts";
import { checkForUpdate, type Feed, pilotFeedSupported } from "./feed.ts";
import { newestUpdateInfo, type Release, updateInfoFromManifest } from "./release.ts";

export const UPDATE_RECHECK_MS = 300_000;

export interface CheckNeeds {
  feed: Feed;
  arch?: string;
  /** The manifest of a release that the account gets ahead of others; null for none. Never rejects. */
  fetchPilotUpdateManifest(): Promise<unknown>;
  /** While an update is installed, nothing is asked. */
  isInstalling(): boolean;
  /** Runs after every check that finds a newer release, with the newest that any check has found. */
  onFound(newest: Release): void;
}

export interface Checks {
  /** Never rejects. */
  run(): Promise<UpdateInfo>;
  /** Checks, unless that was done just now. Events come in clusters, such as a wake and the unlocking. */
  runWhenDue(): void;
  newest(): Release | null;
}

export function createChecks(
  { analytics, clock, desktop }: Pick<Host, "analytics" | "clock" | "desktop">,
  { feed, arch, fetchPilotUpdateManifest, isInstalling, onFound }: CheckNeeds,
): Checks {
  let newest: Release | null = null;
  let underWay: Promise<UpdateInfo> | null = null;
  let startedAt = Number.NEGATIVE_INFINITY;

  const evaluate = (manifest: unknown) =>
    updateInfoFromManifest(manifest, desktop.app.version, feed.publicKey);

  async function askAccount(): Promise<UpdateInfo | null> {
    const manifest = pilotFeedSupported(arch) ? await fetchPilotUpdateManifest() : null;
    return manifest ? evaluate(manifest) : null;
  }

  async function check(): Promise<UpdateInfo> {
    const [open, account] = await Promise.all([checkForUpdate(feed.addresses, evaluate), askAccount()]);
    const found = newestUpdateInfo(open, account);
    if (!found) return open;
    if (found.version !== newest?.version)
      analytics.track("app_update_available", {
        version_to: found.version,
        update_channel: account?.available && account.version === found.version ? "account" : "public",
        trigger: "background_continuation",
      });
    // A host that lags behind may answer after the others.
    newest = newestUpdateInfo(newest, found) ?? found;
    onFound(newest);
    return newest;
  }

  function run(): Promise<UpdateInfo> {
    if (isInstalling()) return Promise.resolve(newest ?? { available: false });
    if (underWay) return underWay;
    startedAt = clock.now();
    underWay = check()
      .catch((error): UpdateInfo => ({ available: false, error: messageOf(error) || "update check failed" }))
      .finally(() => {
        underWay = null;
      });
    return underWay;
  }

  return {
    run,
    runWhenDue() {
      if (!isInstalling() && !underWay && clock.now() - startedAt >= UPDATE_RECHECK_MS) void run();
    },
    newest: () => newest,
  };
}
