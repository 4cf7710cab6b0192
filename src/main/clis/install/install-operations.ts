import { zpAgent } from "../../../common/contract/agents.ts";
import { zp } from "../../../common/contract/onboarding.ts";
import type { InstallState } from "../../../common/contract/records/clis.ts";
import { isAgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { InstallParts } from "./install-one.ts";
import type { InstallQueue } from "./install-queue.ts";

/** Returns the function that stops every install. */
export function registerInstallOperations(
  registry: PageRegistry,
  parts: InstallParts,
  tell: (state: InstallState) => void,
): () => Promise<void> {
  let loaded: Promise<InstallQueue> | undefined;
  const queue = () =>
    (loaded ??= import("./install-queue.ts").then(({ InstallQueue }) => new InstallQueue(parts, tell)));

  for (const operation of [zpAgent.members.installState, zp.members.agentInstallState])
    registry.handle(operation, async () => (await queue()).state());

  async function install(_: unknown, { cli, clis }: { cli?: unknown; clis?: unknown }) {
    return { ok: true as const, ...(await queue()).enqueue([cli ?? clis].flat().filter(isAgentCli)) };
  }
  registry.handle(zpAgent.members.install, install);
  registry.handle(zp.members.agentInstall, install);

  for (const operation of [zpAgent.members.installCancel, zp.members.agentInstallCancel])
    registry.handle(operation, async (_, { cli }) => ({ ok: true, ...(await loaded)?.cancel(cli) }));

  return async () => (await loaded)?.cancelAll();
}
