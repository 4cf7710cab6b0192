/** Puts the cloud's client together. Making it sends nothing. */

import { join } from "node:path";
import { zpDash } from "../../common/contract/app.ts";
import type { DesktopApp, Shell } from "../../platform/desktop.ts";
import type { Account } from "../base/account.ts";
import { type Clock, within } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import type { Log } from "../base/reporting.ts";
import type { SecretStore } from "../base/secret-store.ts";
import type { Environment } from "../base/system.ts";
import { createFeatureCache } from "./account-features.ts";
import { createStatsReader } from "./account-stats.ts";
import { type Auth, createAuth } from "./auth.ts";
import { createApiPost } from "./auth-requests.ts";
import { type Catalogs, createCatalogs } from "./catalogs.ts";
import { type CloudFetch, createCloudFetch } from "./cloud-fetch.ts";
import { type CloudConfig, cloudConfig } from "./config.ts";
import { type CloudDeletion, createCloudDeletion } from "./deletion.ts";
import { createDeviceId } from "./device-id.ts";
import { HourlyUsage, isCounted } from "./hourly-usage.ts";
import { createPilotUpdateReader } from "./pilot-update.ts";
import { createSessionKeeper } from "./session.ts";
import { openSessionFile } from "./session-file.ts";
import { flushHourlyUsage, syncUsage, type UsageSources } from "./usage-sync.ts";

/**
 * How long the launch waits for a session's renewal: enough for a quick refusal, and too short to notice when offline.
 */
const RENEWAL_WAIT_MS = 300;

export interface CloudParts {
  env: Environment;
  dataDir: string;
  clock: Clock;
  log: Log;
  secrets: Pick<SecretStore, "encrypt" | "decrypt" | "isLocked" | "unlockQuietly">;
  desktop: { app: Pick<DesktopApp, "os" | "version">; shell: Pick<Shell, "openExternal"> };
}

export interface Cloud extends Domain, Catalogs {
  readonly config: CloudConfig;
  readonly cloudFetch: CloudFetch;
  readonly auth: Auth;
  /** The user's sign-in, as the host gives it to the domains. */
  readonly account: Account;
  /** Forgets what is held in memory of the previous account. */
  resetCaches(): void;
  /** Counts an event into the signed-in account's hours. The event itself is not sent. */
  countHourly(event: string, props?: Record<string, unknown>): void;
  /** For counts that no event tells of. Their owner is the account's `sub`. */
  readonly hourly: Pick<HourlyUsage, "add" | "setSnapshot">;
  /** The domains that know the days' counts are made after this one. */
  setUsageSources(sources: UsageSources): void;
  readonly deletion: CloudDeletion;
  /** The manifest of a release that this account gets ahead of others. Never rejects. */
  fetchPilotUpdateManifest(): Promise<object | null>;
  /** Drops the counts of an account that was deleted. */
  forgetAccount(userId: string): void;
}

export function createCloud(parts: CloudParts): Cloud {
  const { clock, dataDir, desktop } = parts;
  const config = cloudConfig(parts.env);
  const cloudFetch = createCloudFetch(config.api);
  const apiPost = createApiPost(cloudFetch, parts.log);
  const session = createSessionKeeper({ file: openSessionFile(parts), apiPost, clock });
  const features = createFeatureCache({ dataDir, clock, currentUser: session.currentUser });
  const deviceId = createDeviceId(dataDir);
  const catalogs = createCatalogs(cloudFetch);
  const fetchStats = createStatsReader(cloudFetch, session);
  const deletion = createCloudDeletion({ dataDir, clock, log: parts.log, cloudFetch, session });
  const hourly = new HourlyUsage(join(dataDir, "hourly-usage.json"), clock);
  const isBeingDeleted = deletion.isActive;
  const sync = {
    app: desktop.app,
    cloudFetch,
    session,
    features,
    hourly,
    sources: {},
    deviceId,
    isBeingDeleted,
  };

  return {
    ...catalogs,
    config,
    cloudFetch,
    auth: createAuth({ clock, shell: desktop.shell, google: config.google, apiPost, session }),
    account: {
      currentUser: session.currentUser,
      async isSignedIn() {
        if (session.isLocked()) return true;
        const valid = await within(clock, RENEWAL_WAIT_MS, session.getValidSession(), "still renewing");
        return valid !== null && session.isAuthenticated();
      },
      syncUsage: () => syncUsage(sync),
      features: features.getFeatures,
      onFeaturesChanged: features.onFeaturesChanged,
      isBeingDeleted,
      deviceId,
    },
    resetCaches: features.resetCaches,
    countHourly(event, props = {}) {
      if (isCounted(event)) hourly.record(session.currentUser()?.sub ?? "", event, props);
    },
    hourly,
    setUsageSources: (sources) => void Object.assign(sync.sources, sources),
    deletion,
    fetchPilotUpdateManifest: createPilotUpdateReader(cloudFetch, session),
    forgetAccount: (userId) => hourly.clearOwner(userId),

    operations(registry) {
      registry.handle(zpDash.members.helpFaqs, catalogs.fetchFaqs);
      registry.handle(zpDash.members.cloudStats, (_, days) => fetchStats(days));
    },
    quitSteps: {
      report: { "last hours": () => flushHourlyUsage(sync) },
      exit: { hours: () => hourly.persist(), renewal: session.close },
    },
  };
}
