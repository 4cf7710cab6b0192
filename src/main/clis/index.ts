/** The user's agent CLIs: how each is found, installed and started, as whom, with which models, modes and variables. */
import { rm } from "node:fs/promises";
import type { Domain } from "../base/domain.ts";
import { scratchTop, sweepScratch, unpackedIn } from "../base/files/scratch.ts";
import type { Host } from "../base/host.ts";
import { useProxy } from "../base/network-proxy.ts";
import { type AgentModels, buildCoderCommand, createAgentModels } from "./catalog/index.ts";
import { type AgentShell, createAgentShell } from "./launch/index.ts";
import { type AgentLogins, createLoginsFace, ProfileStore } from "./logins/index.ts";
import { createUpkeep } from "./upkeep.ts";
import { EnvStore, registerVariableOperations } from "./variables/index.ts";

export {
  buildReviewerArgv,
  CHEAP_MODEL,
  CLAUDE_LIST_QUESTION,
  createAgentModels,
  GROK_ENV,
  supportsAuto,
} from "./catalog/index.ts";
export {
  type AgentShell,
  createAgentShell,
  gitBashOf,
  shellQuote,
  stripInheritedAgentSession,
  terminalLine,
  terminalWord,
  type Variables,
} from "./launch/index.ts";
export type { AgentLogins } from "./logins/index.ts";
export { isReadOnly, menuModes, modesArgument } from "./modes/index.ts";

export interface Clis extends Domain {
  readonly shell: AgentShell;
  readonly models: AgentModels;
  readonly logins: AgentLogins;
  /** The stores behind `logins` and the variables' page, for the rooms that run agents. */
  readonly profiles: ProfileStore;
  readonly variables: EnvStore;
  /** The line that starts that model's CLI in a terminal; empty for an id that names no model. */
  coderCommand(
    choiceId: string,
    options: { agentName: string; fullPermissions: boolean; memoryText?: string },
  ): string;
}

export interface ClisNeeds {
  /** The admin's list of models. Null when the cloud gives none. */
  fetchModelList?(): Promise<unknown>;
  /** While one runs, no CLI is updated. */
  isAnyTurnRunning(): boolean;
}

export function createClis(
  host: Host,
  { fetchModelList = async () => null, isAnyTurnRunning }: ClisNeeds,
): Clis {
  const { env, home, dataDir, clock, desktop, mainWindow, secrets } = host;
  const { reportError } = host.errors;
  const scratch = scratchTop(host);
  const shell = createAgentShell({ ...host, scratch });
  const models = createAgentModels({ clock });
  const profiles = new ProfileStore({ dir: dataDir, shell, clock, report: reportError });
  const variables = new EnvStore({ dir: dataDir, secrets, report: reportError });
  const upkeep = createUpkeep(host, { shell, profiles, models, isAnyTurnRunning, fetchModelList });

  /** A proxy too may be named only in the user's start-up files. */
  async function warmUp(): Promise<void> {
    await shell.warmLoginPath();
    const proxy = useProxy(shell.runEnv(), host.log);
    if (proxy) desktop.setWebProxy(proxy);
  }

  return {
    shell,
    models,
    logins: createLoginsFace({ shell, profiles, env, home }),
    profiles,
    variables,
    coderCommand: (choiceId, options) => buildCoderCommand(models, choiceId, { os: host.os, ...options }),

    operations(registry) {
      upkeep.operations(registry);
      registerVariableOperations(registry, {
        variables,
        unlock: secrets.unlock,
        choose: (question) => desktop.dialog.open(mainWindow.window(), question),
      });
    },
    startSteps: {
      prepare: {
        "login PATH": warmUp,
        "key for secrets": secrets.unlock,
        "saved model lists": upkeep.loadSaved,
      },
      afterWindow: {
        upkeep: upkeep.start,
        "removed logins": () => profiles.finishRemovals(),
        "scratch folders": () => sweepScratch(scratch, clock.now()),
      },
    },
    quitSteps: {
      release: { "login PATH": () => shell.resetLoginPath(), upkeep: upkeep.close },
      // After `release`, which ends the agents. Whatever one of them still leaves goes at the next start.
      exit: {
        "removed logins": () => profiles.finishRemovals(),
        "unpacked libraries": () => rm(unpackedIn(scratch), { recursive: true, force: true }),
      },
    },
  };
}
