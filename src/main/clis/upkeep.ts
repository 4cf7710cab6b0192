/** Getting the agent CLIs and keeping them usable: installs, logins, updates, and which models each has. */
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import { zp } from "../../common/contract/onboarding.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import {
  type AgentModels,
  type CheckRequest,
  createAdminListSync,
  createClaudeCheck,
  createLiveLists,
  fileCache,
  registerModelOperations,
} from "./catalog/index.ts";
import {
  createShellRunner,
  loadUpdater,
  recordAgentUpdate,
  registerInstallOperations,
} from "./install/index.ts";
import type { AgentShell } from "./launch/index.ts";
import { type ProfileStore, registerLoginOperations } from "./logins/index.ts";

export interface UpkeepParts {
  shell: AgentShell;
  profiles: ProfileStore;
  models: AgentModels;
  isAnyTurnRunning(): boolean;
  /** The admin's list of models. Null when the cloud gives none. */
  fetchModelList(): Promise<unknown>;
}

/** How long the dashboard may take to load. Until then it needs the processor more. */
const SETTLED_MS = 2_000;
const FIRST_UPDATE_MS = 60_000;
const UPDATE_EVERY_MS = 6 * 3_600_000;

export function createUpkeep(
  host: Host,
  { shell, profiles, models, isAnyTurnRunning, fetchModelList }: UpkeepParts,
) {
  const { clock, log, dataDir, pages, analytics } = host;
  const { reportError } = host.errors;
  const { members } = zpAgent;
  const closing = new AbortController();
  /** What ends the work that was begun. */
  const stops: (() => unknown)[] = [];
  /** A copy of the app that is only tried out leaves the user's programs and money alone. */
  const actsUnasked = host.env.TAMSEL_AGENT_AUTOUPDATE !== "off";
  const record = (entry: object) => recordAgentUpdate([entry], host);
  const runner = createShellRunner(shell, clock, closing.signal);
  const lists = createLiveLists({ shell, models, dataDir, log, closing: closing.signal });
  let isUpdating = false;

  const claude = createClaudeCheck({
    shell,
    runner,
    models,
    lists,
    dataDir,
    clock,
    log,
    reportError,
    record,
    onChecked(settled, checks) {
      if (settled.length > 0) pages.push(members.onModelsChanged, { models: settled });
      pages.push(members.onModelsChecked, { checks });
    },
  });

  const adminList = createAdminListSync({
    models,
    clock,
    log,
    cache: fileCache(join(dataDir, "agent-model-catalog.json"), log),
    download: fetchModelList,
    onChange: () => checkUnasked({ trigger: "catalog", retestRejected: true }),
  });

  function checkUnasked(asked: CheckRequest): void {
    if (actsUnasked) void claude.request(asked);
  }

  function lookForNewModels(): void {
    stops.push(adminList.start());
    checkUnasked({ trigger: "launch", retestRejected: true });
  }

  function mayUpdate(): boolean {
    return !closing.signal.aborted && !isAnyTurnRunning() && host.settings.isOn("autoUpdateAgents");
  }

  async function update(): Promise<void> {
    if (isUpdating || !mayUpdate()) return;
    isUpdating = true;
    try {
      const { updateAll } = await loadUpdater();
      const changed = await updateAll({ shell, runner, clock, analytics, log, record, mayUpdate });
      const recheck = changed?.includes("claude");
      const trigger = recheck ? "claude-updated" : "six-hourly";
      if (changed) await claude.request({ trigger, retestRejected: true, ...(recheck && { recheck }) });
    } catch (error) {
      reportError("agent-update", error);
    } finally {
      isUpdating = false;
    }
  }

  return {
    operations(registry: PageRegistry): void {
      const endSignIn = registerLoginOperations(registry, {
        shell,
        profiles,
        clock,
        analytics,
        // If nothing is checked unasked, a model that was never tried isn't shown as being checked.
        modelChecks: () =>
          claude.modelChecks().filter(({ state, reason }) => actsUnasked || state !== "checking" || reason),
        onRefresh: () => void claude.request({ trigger: "refresh", retestRejected: true, isWished: true }),
        tell(output) {
          pages.push(members.onAuthOutput, output);
          pages.push(zp.members.onAgentLoginOutput, output);
        },
      });
      const { os, env, home } = host;
      const endInstalls = registerInstallOperations(
        registry,
        { os, env, home, shell, clock, analytics },
        (state) => {
          pages.push(members.onInstallState, state);
          pages.push(zp.members.onAgentInstallState, state);
        },
      );
      stops.push(endSignIn, endInstalls);
      registerModelOperations(registry, {
        shell,
        models,
        dataDir,
        lists,
        onListed: () => claude.hasUndecided() && checkUnasked({ trigger: "picker" }),
        onClaudeRefreshed: () =>
          checkUnasked({ trigger: "menu-refresh", retestRejected: true, isWished: true }),
      });
    },

    loadSaved(): void {
      claude.loadSaved();
      lists.loadSaved();
      adminList.loadSaved();
    },

    start(): void {
      if (closing.signal.aborted) return;
      stops.push(clock.after(SETTLED_MS, lookForNewModels));
      if (actsUnasked) stops.push(clock.after(FIRST_UPDATE_MS, update), clock.every(UPDATE_EVERY_MS, update));
      else record({ event: "off", reason: "TAMSEL_AGENT_AUTOUPDATE=off" });
    },

    /** An update that runs is left to finish: stopped part way, it would leave its CLI half written. */
    async close(): Promise<void> {
      closing.abort();
      claude.close();
      await Promise.all(stops.map((stop) => stop()));
    },
  };
}
