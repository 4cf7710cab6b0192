/** The connected apps that a run may use. */

import type { ConnectorConnection } from "../../common/contract/connectors.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { ScheduleRow } from "./schedules.ts";

/** What schedules ask of the connectors. Each rejects when the accounts can't be read. */
export interface ConnectorAccounts {
  /** The accounts in the order of the ids. `status` is "missing" for one that is gone. */
  accountsFor(connectionIds: readonly string[]): Promise<{ id: string; name: string; status: string }[]>;
  selectedForChat(address: ChatAddress): Promise<ConnectorConnection[]>;
  /** Makes exactly these accounts the chat's. */
  selectForChat(address: ChatAddress, connectionIds: readonly string[]): Promise<unknown>;
}

/** Throws unless all accounts that were chosen for the schedule work, since no run goes ahead without one. */
export async function checkAccounts(connectors: ConnectorAccounts, row: ScheduleRow): Promise<void> {
  const { target, repoPath, connectorConnectionIds: ids } = row;
  const unread = () => {
    throw new PlainError("The connected apps could not be read. Open Connectors to check them.");
  };
  const accounts = await connectors.accountsFor(ids).catch(unread);
  if (accounts.some(({ status }) => status === "missing"))
    throw new PlainError(
      "A connected app chosen for this schedule was removed. Edit the schedule to choose its apps again.",
    );
  const signedOut = accounts.find(({ status }) => status !== "connected");
  if (signedOut)
    throw new PlainError(`${signedOut.name} needs to sign in again. Open Connectors to reconnect it.`);
  if (target === "new-chat") return;
  const selected = await connectors.selectedForChat({ repoPath, ...target }).catch(unread);
  const off = accounts.find(({ id }) => !selected.some((one) => one.id === id));
  if (off)
    throw new PlainError(
      `${off.name} is no longer turned on in the chat this schedule continues. Turn it on there, or edit the schedule.`,
    );
}
