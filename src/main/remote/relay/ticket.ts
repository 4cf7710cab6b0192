import { hostname } from "node:os";
import type { Account } from "../../base/account.ts";
import type { Cloud } from "../../cloud/index.ts";
import { RemoteRefusal } from "../refusal.ts";
import type { Ticket } from "./remote-link.ts";

const ANSWER_MS = 10_000;

/** The user isn't signed in, which trying again doesn't change. */
export class SignedOut extends RemoteRefusal {
  readonly code = "signed-out";
}

/** Asks the cloud service to let this computer make one connection to the relay. */
export async function requestTicket(
  { auth, cloudFetch }: Pick<Cloud, "auth" | "cloudFetch">,
  account: Pick<Account, "deviceId">,
): Promise<Ticket> {
  const session = await auth.getValidSession();
  if (!session?.accessToken) throw new SignedOut("Sign in to Tamsel to share agents.", 401);
  const { ticket, url } = await cloudFetch("POST", "/remote/ticket", {
    token: session.accessToken,
    // The relay knows two kinds of device, and every computer is a "mac".
    body: { kind: "mac", deviceId: account.deviceId(), name: hostname().replace(/\.local$/, "") },
    timeoutMs: ANSWER_MS,
  });
  if (typeof ticket !== "string" || typeof url !== "string")
    throw new Error("The relay did not issue a ticket.");
  return { ticket, url };
}
