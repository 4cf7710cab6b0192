import type { Account } from "../base/account.ts";
import { type Cloud, statusOf } from "../cloud/index.ts";
import type { OutboxParts } from "./outbox.ts";

export interface SenderParts {
  account: Pick<Account, "isBeingDeleted">;
  cloud: Pick<Cloud, "auth" | "cloudFetch">;
  region(): string;
  deviceId(): string;
}

/** What a service answers when it looked at the events themselves and did not like them. */
const REFUSALS = [400, 413, 422];

/** An account's events travel with its own token, and those of nobody without one. */
export function eventSender({ account, cloud, region, deviceId }: SenderParts): OutboxParts["send"] {
  return async (events, owner) => {
    if (account.isBeingDeleted()) return "later";
    const session = owner ? await cloud.auth.getValidSession() : null;
    if (owner && session?.user?.sub !== owner) return "later";
    try {
      const body = { deviceId: deviceId(), country: region(), events };
      const { accepted } = await cloud.cloudFetch("POST", "/events", { token: session?.accessToken, body });
      if (accepted === events.length) return "taken";
      // A network's own sign-in page answers too, and names no number.
      return typeof accepted === "number" ? "refused" : "later";
    } catch (error) {
      return REFUSALS.includes(statusOf(error)) ? "refused" : "later";
    }
  };
}
