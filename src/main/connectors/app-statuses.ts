/** Only the cloud knows when an app no longer takes an account's sign-in. */
import { type Clock, within } from "../base/clock.ts";
import { type Accounts, isServer } from "./accounts.ts";
import type { CloudApps } from "./cloud-apps.ts";
import type { ConnectionRow } from "./store.ts";

const WAIT_MS = 2000;
const SCREEN_EVERY_MS = 60_000;

export type AppStatuses = ReturnType<typeof createAppStatuses>;

export function createAppStatuses({
  accounts,
  apps,
  clock,
}: {
  accounts: Accounts;
  apps: CloudApps;
  clock: Clock;
}) {
  let checkedAllAt = -Infinity;

  async function checkOne(row: ConnectionRow): Promise<void> {
    const { status } = await apps.connection(row.remoteId ?? "", AbortSignal.timeout(WAIT_MS));
    if (status === "expired") accounts.expire(row);
  }

  /** Asks the cloud for the accounts' statuses. Never rejects, and without an answer in time they stay. */
  async function check(rows: ConnectionRow[]): Promise<void> {
    const open = rows.filter((row) => !isServer(row) && row.status === "connected");
    await within(clock, WAIT_MS, Promise.allSettled(open.map(checkOne)), undefined);
  }

  return {
    check: (connectionIds: readonly string[]) =>
      check(accounts.list().filter(({ id }) => connectionIds.includes(id))),
    /** Called for the Connectors screen, which is drawn again when a status has changed. */
    checkAll(): void {
      if (clock.steady() - checkedAllAt < SCREEN_EVERY_MS) return;
      checkedAllAt = clock.steady();
      void check(accounts.list());
    },
  };
}
