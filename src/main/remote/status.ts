import { hostname } from "node:os";
import type { RemoteStatus } from "../../common/contract/remote.ts";
import type { Account } from "../base/account.ts";
import type { Cloud } from "../cloud/index.ts";

/** The status while nothing is shared. */
export function offStatus(
  { config }: Pick<Cloud, "config">,
  account: Pick<Account, "currentUser">,
): RemoteStatus {
  return {
    state: "off",
    error: "",
    // The account service on this computer has no relay, so only this computer's own browsers can be let in.
    mode: config.isLocal ? "local" : "relay",
    projectName: "",
    origin: "",
    connected: false,
    clients: 0,
    expires: 0,
    pairingAvailable: false,
    pending: [],
    approved: [],
    account: account.currentUser()?.email ?? "",
    page: config.isLocal ? "" : config.remotePage,
    device: hostname(),
    linkError: "",
  };
}
