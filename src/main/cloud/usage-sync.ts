/** Tells the cloud what this computer was used for, and learns from the answer what is turned on for the account. */

import { type Fields, isFields } from "../../common/rules/loose-json.ts";
import type { DesktopApp } from "../../platform/desktop.ts";
import { platformFeatures } from "../base/platform-features.ts";
import type { FeatureCache } from "./account-features.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import { statusOf } from "./exchange.ts";
import type { HourlyUsage } from "./hourly-usage.ts";
import type { SessionKeeper } from "./session.ts";
import type { AuthSession } from "./session-file.ts";
import { machineFacts, usageDaysPayload } from "./usage-payload.ts";

const DAYS = 8;
const LAST_SEND_MS = 3000;

/** Each answers a list of day rows, and rejects when it can't tell. */
export interface UsageSources {
  backend?(route: string): Promise<unknown>;
  agentDays?(question: { days: number }): Promise<unknown>;
}

export interface UsageSyncParts {
  app: Pick<DesktopApp, "os" | "version">;
  cloudFetch: CloudFetch;
  session: SessionKeeper;
  features: Pick<FeatureCache, "store">;
  hourly: HourlyUsage;
  sources: UsageSources;
  deviceId(): string;
  isBeingDeleted(): boolean;
}

/** Returns whether somebody is signed in afterwards, which a cloud out of reach doesn't change. Never rejects. */
export async function syncUsage(parts: UsageSyncParts): Promise<boolean> {
  const { session } = parts;
  const number = session.sessionNumber();
  const isStillWanted = () => session.sessionNumber() === number && !parts.isBeingDeleted();
  const first = parts.isBeingDeleted() ? null : await session.getValidSession();
  if (!first) return session.isLocked();
  const days = await readDays(parts);

  async function isRefused(as: AuthSession): Promise<boolean> {
    if (!isStillWanted()) return false;
    try {
      const { features } = await send(parts, as, days);
      if (isStillWanted() && isFields(features)) parts.features.store(features);
      return false;
    } catch (error) {
      return isStillWanted() && statusOf(error) === 401;
    }
  }

  if (!(await isRefused(first))) return session.isAuthenticated();

  // The cloud can refuse a token before its time: it was revoked, or the clocks disagree.
  const second = await session.refreshSession();
  if (!second) return false;
  if (second.accessToken !== first.accessToken && (await isRefused(second))) session.end();
  return session.isAuthenticated();
}

/** Called at the quit, which doesn't wait. What isn't sent is on disk for the next launch. Never rejects. */
export async function flushHourlyUsage(parts: UsageSyncParts): Promise<void> {
  const { hourly, session } = parts;
  hourly.persist();
  if (parts.isBeingDeleted() || hourly.pending(session.currentUser()?.sub ?? "").length === 0) return;
  // No renewal here: the app may end before the answer is stored, and then the refresh token would be spent.
  const held = session.freshSession();
  if (held) await send(parts, held, [], LAST_SEND_MS).catch(() => {});
  hourly.persist();
}

async function send(
  parts: UsageSyncParts,
  as: AuthSession,
  days: Fields[],
  timeoutMs?: number,
): Promise<Fields> {
  const owner = as.user?.sub ?? "";
  const hours = parts.hourly.pending(owner);
  const body = {
    deviceId: parts.deviceId(),
    appVersion: parts.app.version,
    ...machineFacts(parts.app.os),
    days,
    ...(hours.length > 0 && { hours: hours.map(({ record }) => record) }),
  };
  const answer = await parts.cloudFetch("POST", "/me/usage", { token: as.accessToken, body, timeoutMs });
  parts.hourly.accepted(owner, hours, answer.hoursAccepted);
  return answer;
}

async function readDays({ app, sources }: UsageSyncParts): Promise<Fields[]> {
  const orNull = (read?: Promise<unknown>) => read?.catch(() => null);
  const [dictation, agents, meetings] = await Promise.all([
    platformFeatures(app.os).localBackend ? orNull(sources.backend?.(`/api/stats/daily?days=${DAYS}`)) : [],
    orNull(sources.agentDays?.({ days: DAYS })),
    orNull(sources.backend?.(`/api/meetings/stats/daily?days=${DAYS}`)),
  ]);
  return usageDaysPayload({ dictation, agents, meetings });
}
