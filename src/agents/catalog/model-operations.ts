import type { PageRegistry } from "../../base/page-registry.ts";
import { zpAgent } from "../../contract/zp-agent.ts";
import { AGENT_CLIS, type AgentCli, isAgentCli } from "../../rules/agents/agent-clis.ts";
import type { AgentShell } from "../launch/index.ts";
import type { AgentModels } from "./agent-models.ts";
import type { ModelRow } from "./built-in-models.ts";
import { createInstalledClis } from "./installed-clis.ts";

export interface ModelParts {
  shell: AgentShell;
  models: AgentModels;
  dataDir: string;
  canRunChats(cli: AgentCli): boolean;
  /** Each asks its CLI for its own list of models. A CLI without one keeps the built-in list. */
  listReaders?: Partial<Record<AgentCli, () => Promise<ModelRow[]>>>;
}

export function registerModelOperations(
  registry: PageRegistry,
  { shell, models, dataDir, canRunChats, listReaders = {} }: ModelParts,
): void {
  const installedClis = createInstalledClis(shell, dataDir);

  /** Returns whether the CLI gave a list. */
  async function readCliCatalog(cli: AgentCli): Promise<boolean> {
    const read = listReaders[cli];
    if (!read) return false;
    const answered = models.useList(cli, await read().catch(() => []));
    models.noteCliCheck(cli, answered);
    return answered;
  }

  registry.handle(zpAgent.members.listSavedModels, () => {
    const installed = installedClis.known();
    if (!installed) return { ok: false, error: "No saved model list yet" };
    return { ok: true, ...models.pickerCatalog(installed, canRunChats), saved: true };
  });

  // The PATH is read anew because a CLI that was installed since may live in a folder it lacked.
  registry.handle(zpAgent.members.listModels, async () => {
    await shell.warmLoginPath({ fresh: true });
    const installed = installedClis.lookFor(AGENT_CLIS);
    // Claude's list costs a start of the whole CLI, so it is read only when asked for by name.
    await Promise.all(AGENT_CLIS.filter((cli) => cli !== "claude" && installed[cli]).map(readCliCatalog));
    return { ok: true, ...models.pickerCatalog(installed, canRunChats) };
  });

  registry.handle(zpAgent.members.refreshModels, async (_sender, payload) => {
    const cli: unknown = payload?.cli;
    if (!isAgentCli(cli)) return { ok: false, error: "Unknown agent" };
    await shell.warmLoginPath({ fresh: true });
    const installed = installedClis.lookFor([cli]);
    const found = installed[cli] !== "";
    const answered = found && (await readCliCatalog(cli));
    return { ok: true, ...models.pickerCatalog(installed, canRunChats), refreshed: { cli, found, answered } };
  });
}
