/** A release that the account is chosen for ahead of everybody else. */
import { isFields } from "../../common/rules/loose-json.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import type { SessionKeeper } from "./session.ts";

/** Null when there is none, and for every failure: it must never hold up the updates that all get. */
export function createPilotUpdateReader(cloudFetch: CloudFetch, session: SessionKeeper) {
  return async (): Promise<object | null> => {
    try {
      const valid = await session.getValidSession();
      if (!valid) return null;
      const { manifest } = await cloudFetch("GET", "/me/update", { token: valid.accessToken });
      return isFields(manifest) ? manifest : null;
    } catch {
      return null;
    }
  };
}
