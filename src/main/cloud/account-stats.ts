/** The counts that the cloud keeps over all of the account's computers. */
import type { AccountStats } from "../../common/contract/records/app.ts";
import { isFields, numberOf } from "../../common/rules/loose-json.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import type { SessionKeeper } from "./session.ts";

/** Offline it answers what this session last heard, and null when signed out. It never rejects. */
export function createStatsReader(
  cloudFetch: CloudFetch,
  session: SessionKeeper,
): (days?: unknown) => Promise<AccountStats | null> {
  let known: { session: number; stats: AccountStats } | undefined;

  return async (days) => {
    const number = session.sessionNumber();
    const valid = await session.getValidSession();
    if (!valid) return null;
    const path = `/me/stats?days=${Math.trunc(numberOf(days)) || 14}`;
    const answer = await cloudFetch("GET", path, { token: valid.accessToken }).catch(() => null);
    if (number !== session.sessionNumber()) return null;
    if (isFields(answer?.summary)) known = { session: number, stats: { ...answer, summary: answer.summary } };
    return known?.session === number ? known.stats : null;
  };
}
