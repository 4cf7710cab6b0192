import { zpAgent } from "../../../common/contract/agents.ts";
import { AGENT_CLIS, isAgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { AgentShell } from "../launch/index.ts";
import type { AgentModels } from "./agent-models.ts";
import { withAutoChoices } from "./auto-model.ts";
import { createInstalledClis, type Installed } from "./installed-clis.ts";
import type { LiveLists } from "./lists/live-lists.ts";

/** OpenCode's first list takes half a minute on a busy computer, and until then nobody can choose it. */
const FIRST_LIST_TIMEOUT_MS = 100_000;

export interface ModelParts {
  shell: AgentShell;
  models: AgentModels;
  dataDir: string;
  lists: LiveLists;
  /** Called when the model menu has had the lists read. */
  onListed(): void;
  onClaudeRefreshed(): void;
}

export function registerModelOperations(
  registry: PageRegistry,
  { shell, models, dataDir, lists, onListed, onClaudeRefreshed }: ModelParts,
): void {
  const installedClis = createInstalledClis(shell, dataDir);
  const { readCliCatalog } = lists;

  function pickerCatalog(installed: Installed) {
    const catalog = models.pickerCatalog(installed);
    return { ok: true as const, ...catalog, choices: withAutoChoices(catalog.choices) };
  }

  registry.handle(zpAgent.members.listSavedModels, () => {
    const installed = installedClis.known();
    if (!installed) return { ok: false, error: "No saved model list yet" };
    return { ...pickerCatalog(installed), saved: true };
  });

  // The PATH is read anew because a CLI that was installed since may live in a folder it lacked.
  registry.handle(zpAgent.members.listModels, async (_sender, payload) => {
    await shell.warmLoginPath({ fresh: true });
    const installed = installedClis.lookFor(AGENT_CLIS);
    // Claude's list costs a start of the whole CLI, so it is read only when asked for by name.
    const known = payload?.newOnly ? models.cliCheckStatus() : {};
    const asked = AGENT_CLIS.filter((cli) => cli !== "claude" && installed[cli] && !known[cli]?.ok);
    await Promise.all(asked.map((cli) => readCliCatalog(cli)));
    onListed();
    return pickerCatalog(installed);
  });

  registry.handle(zpAgent.members.refreshModels, async (_sender, payload) => {
    const cli: unknown = payload?.cli;
    if (!isAgentCli(cli)) return { ok: false, error: "Unknown agent" };
    await shell.warmLoginPath({ fresh: true });
    const installed = installedClis.lookFor([cli]);
    const found = installed[cli] !== "";
    const hasList = models.listChoices().some((choice) => choice.cli === cli);
    const answered = found && (await readCliCatalog(cli, hasList ? undefined : FIRST_LIST_TIMEOUT_MS));
    if (found && cli === "claude") onClaudeRefreshed();
    return { ...pickerCatalog(installed), refreshed: { cli, found, answered } };
  });
}
