import type { Account } from "../base/account.ts";
import { type Cloud, statusOf } from "../cloud/index.ts";
import type { OutboxParts } from "./outbox.ts";

export interface SenderParts {
  account: Pick<Account, "isBeingDeleted">;
  cloud: Pick<Cloud, "auth" | "cloudFetch">;
  region(): string;
  deviceId(): string;
}

/** The status codes with which the service refuses the events themselves. */
const REFUSALS = [400, 413, 422];

/** Events of an account are sent with its own token. Those from when nobody was signed in have none. */
export function eventSender({ account, cloud, region, deviceId }: SenderParts): OutboxParts["send"] {
  return async (events, owner) => {
    if (account.isBeingDeleted()) return "later";
    const session = owner ? await cloud.auth.getValidSession() : null;
    if (owner && session?.user?.sub !== owner) return "later";
    try {
      const body = { deviceId: deviceId(), country: region(), events };
      const { accepted } = await cloud.cloudFetch("POST", "/events", { token: session?.accessToken, body });
      if (accepted === events.length) return "taken";
      // The sign-in page of a public network answers too, but without this number.
      return typeof accepted === "number" ? "refused" : "later";
    } catch (error) {
      return REFUSALS.includes(statusOf(error)) ? "refused" : "later";
    }
  };
}
