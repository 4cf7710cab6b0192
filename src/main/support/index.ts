/** The main process's side of Help: tickets, and sending the logs. Its code is read when one of them is first asked for. */

import { zpDash } from "../../common/contract/app.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { SupportCloud } from "./support-calls.ts";

export function createSupport(host: Host, { cloud }: { cloud: SupportCloud }): Domain {
  const tickets = () => import("./tickets.ts");
  return {
    operations(registry) {
      const { members } = zpDash;
      registry.handle(members.helpTickets, async () => (await tickets()).listTickets(cloud));
      registry.handle(members.helpCreateTicket, async (_, sent) =>
        (await tickets()).createTicket(host, cloud, sent),
      );
      registry.handle(members.supportSendLogs, async () =>
        (await import("./send-logs.ts")).sendLogs(host, cloud),
      );
    },
  };
}
