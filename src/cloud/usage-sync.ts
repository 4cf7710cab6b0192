/** Tells the cloud of this computer, and learns from the answer what is turned on for the account. */
import { machine } from "node:os";
import type { DesktopApp } from "../platform/desktop.ts";
import { isFields } from "../rules/loose-json.ts";
import type { FeatureCache } from "./account-features.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import { statusOf } from "./exchange.ts";
import type { SessionKeeper } from "./session.ts";

const SYSTEMS = { darwin: "macos", win32: "windows", linux: "linux" };
const PROCESSORS = Object.entries({
  arm64: ["arm64", "aarch64"],
  x64: ["x86_64", "amd64", "x64"],
  ia32: ["i386", "i686", "x86"],
  arm: ["arm", "armv7l", "armv8l"],
});

export interface UsageSyncParts {
  app: Pick<DesktopApp, "os" | "version">;
  cloudFetch: CloudFetch;
  session: SessionKeeper;
  features: Pick<FeatureCache, "store">;
  deviceId(): string;
}

/** Returns whether somebody is signed in afterwards, which a cloud out of reach doesn't change. Never rejects. */
export async function syncUsage(parts: UsageSyncParts): Promise<boolean> {
  const { session, app } = parts;
  const number = session.sessionNumber();
  const isSameSession = () => session.sessionNumber() === number;

  async function isRefused(token: string): Promise<boolean> {
    const body = {
      deviceId: parts.deviceId(),
      appVersion: app.version,
      operatingSystem: SYSTEMS[app.os],
      cpuArchitecture: PROCESSORS.find(([, types]) => types.includes(machine().toLowerCase()))?.[0] ?? null,
      // Nothing counts a day's work yet. For a day that is left out the cloud keeps what it has.
      days: [],
    };
    try {
      const { features } = await parts.cloudFetch("POST", "/me/usage", { token, body });
      if (isSameSession() && isFields(features)) parts.features.store(features);
      return false;
    } catch (error) {
      return isSameSession() && statusOf(error) === 401;
    }
  }

  const first = await session.getValidSession();
  if (!first) return false;
  if (!(await isRefused(first.accessToken))) return session.isAuthenticated();

  // The cloud can refuse a token before its time: it was revoked, or the clocks disagree.
  const second = await session.refreshSession();
  if (!second) return false;
  const isRenewed = second.accessToken !== first.accessToken;
  if (isRenewed && (await isRefused(second.accessToken))) session.end();
  return session.isAuthenticated();
}
