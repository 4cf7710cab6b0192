/** Puts the cloud's client together. Making it sends nothing. */

import type { Account } from "../base/account.ts";
import { type Clock, within } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import type { Log } from "../base/reporting.ts";
import type { SecretStore } from "../base/secret-store.ts";
import type { Environment } from "../base/system.ts";
import { zpDash } from "../contract/zp-dash.ts";
import type { DesktopApp, Shell } from "../platform/desktop.ts";
import { createFeatureCache } from "./account-features.ts";
import { type Auth, createAuth } from "./auth.ts";
import { createApiPost } from "./auth-requests.ts";
import { type Catalogs, createCatalogs } from "./catalogs.ts";
import { type CloudFetch, createCloudFetch } from "./cloud-fetch.ts";
import { type CloudConfig, cloudConfig } from "./config.ts";
import { createDeviceId } from "./device-id.ts";
import { createSessionKeeper } from "./session.ts";
import { openSessionFile } from "./session-file.ts";
import { syncUsage } from "./usage-sync.ts";

/**
 * How long the launch waits for a session's renewal: enough for a quick refusal, and too short to notice when offline.
 */
const RENEWAL_WAIT_MS = 300;

/**
 * What the client needs from outside, narrowed to what it uses: secrets can only be encrypted and
 * decrypted here, and the shell can only open links.
 */
export interface CloudParts {
  env: Environment;
  dataDir: string;
  clock: Clock;
  log: Log;
  secrets: Pick<SecretStore, "encrypt" | "decrypt">;
  desktop: { app: Pick<DesktopApp, "os" | "version">; shell: Pick<Shell, "openExternal"> };
}

export interface Cloud extends Domain, Catalogs {
  readonly config: CloudConfig;
  readonly cloudFetch: CloudFetch;
  readonly auth: Auth;
  /** The same sign-in, as the host gives it to the domains. */
  readonly account: Account;
  /** Forgets what is held of the account before. */
  resetCaches(): void;
}

/**
 * Builds from the bottom up, as each piece takes the ones before it. One session keeper is shared
 * by sign-in, the account and the usage sync, so all three see the same user. A second keeper
 * would let them disagree after a sign-out.
 */
export function createCloud(parts: CloudParts): Cloud {
  const { clock, dataDir, desktop } = parts;
  const config = cloudConfig(parts.env);
  const cloudFetch = createCloudFetch(config.api);
  const apiPost = createApiPost(cloudFetch, parts.log);
  const session = createSessionKeeper({ file: openSessionFile(parts), apiPost, clock });
  // `currentUser` is handed over as a function, because the user can change long after the cache
  // is made.
  const features = createFeatureCache({ dataDir, clock, currentUser: session.currentUser });
  const deviceId = createDeviceId(dataDir);
  const catalogs = createCatalogs(cloudFetch);

  return {
    ...catalogs,
    config,
    cloudFetch,
    auth: createAuth({ clock, shell: desktop.shell, google: config.google, apiPost, session }),
    account: {
      currentUser: session.currentUser,
      // A null session within 300 ms means signed out, and isAuthenticated isn't asked. If the
      // renewal takes longer, the placeholder text stands in for it; as that isn't null,
      // isAuthenticated decides from what is already held. A slow network alone therefore doesn't
      // make the launch treat the user as signed out.
      async isSignedIn() {
        const valid = await within(clock, RENEWAL_WAIT_MS, session.getValidSession(), "still renewing");
        return valid !== null && session.isAuthenticated();
      },
      // Passes the same `features` cache that `account.features` reads, so what a sync stores
      // shows up there.
      syncUsage: () => syncUsage({ app: desktop.app, cloudFetch, session, features, deviceId }),
      features: features.getFeatures,
      onFeaturesChanged: features.onFeaturesChanged,
      // No operation deletes an account yet.
      isBeingDeleted: () => false,
      deviceId,
    },
    resetCaches: features.resetCaches,
    operations: (registry) => registry.handle(zpDash.members.helpFaqs, catalogs.fetchFaqs),
  };
}
