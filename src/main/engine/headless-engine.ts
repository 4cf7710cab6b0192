import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, rmdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { AGENT_CLIS, type AgentCli, perCli } from "../../common/rules/clis/agent-clis.ts";
import { guardAgent } from "../base/programs/orphan-guard.ts";
import { stopChild } from "../base/programs/process-group.ts";
import { type Environment, envIn } from "../base/system.ts";
import { attempt } from "../base/thrown.ts";
import type { Launch } from "../clis/launch/index.ts";
import type { Access } from "./access.ts";
import { HeadlessAgent } from "./agent-headless.ts";
import type { AgentOptions } from "./agent-options.ts";
import { CLI_ENGINES, type CliEngines } from "./cli-engines.ts";
import type { EngineServices, EngineShell } from "./engine-services.ts";
import { createMusePlanUsages } from "./muse/muse-plan-usage.ts";
import { CliProcess } from "./processes/cli-process.ts";
import { ExitingProcesses } from "./processes/exiting-processes.ts";
import { KeptProcessPool, type MemoryPressure, type Owner } from "./processes/kept-process-pool.ts";
import { CliHelp } from "./setup/cli-help.ts";
import { accessKey } from "./setup/turn-argv.ts";
import { createUserStops } from "./stopping/agent-user-stops.ts";
import { AllowedForChats } from "./turn/allowed-for-chat.ts";

const QUITTING = "Tamsel is quitting.";

export interface HeadlessEngineOptions
  extends Pick<EngineServices, "shell" | "models" | "dataDir" | "clock" | "reportError"> {
  /** Where the plan usage of the Muse logins is kept. */
  museUsageFile?: string;
  /** Is told which processes and sessions are the app's own, so that nothing takes them for a terminal's. */
  ownership?: {
    ownChildProcess(child: ChildProcess, cli: AgentCli): void;
    remember(cli: AgentCli, sessionId: string): void;
  };
  /** Reads a CLI's record for product analytics. */
  toolRecords?: EngineServices["toolRecords"];
  processes?: Processes;
  engines?: CliEngines;
  /** This computer's address in its network. Without it, no change of network is noticed. */
  ownAddress?(): Promise<string>;
}

export interface Processes {
  spawn(launch: Launch, cwd: string): ChildProcess;
  /** Sends the signal to the process and to all that it has started. */
  signal(child: ChildProcess, signal: NodeJS.Signals): void;
}

export type HeadlessEngine = ReturnType<typeof createHeadlessEngine>;

/**
 * Makes agents without needing the app, and owns what they share: the processes, the pools in which those wait, and the
 * user's stops.
 */
export function createHeadlessEngine(options: HeadlessEngineOptions) {
  const { shell, models, clock, reportError, ownership, engines = CLI_ENGINES } = options;
  const processes = options.processes ?? systemProcesses(shell);
  const alive = new Map<CliProcess, AgentCli>();
  const heldFolders = new Set<string>();
  let ownPrograms = "";
  const userStops = createUserStops(clock);
  const allowed = new AllowedForChats();
  const pools = perCli((cli) => engines[cli].kept && new KeptProcessPool(clock, engines[cli].kept));
  const poolsOf = (clis: readonly AgentCli[]) => clis.flatMap((cli) => pools[cli] ?? []);
  let closed = false;
  let address: string | undefined;

  /**
   * Ends the processes that only wait for their chats' next messages. Their connections may have died while the
   * computer slept or changed its network, and a CLI can wait minutes for an answer on such a one.
   */
  function endIdle(): void {
    for (const pool of poolsOf(AGENT_CLIS)) pool.endIdle();
  }

  async function noticeNetwork(): Promise<void> {
    const found = await options.ownAddress?.();
    if (address !== undefined && found !== address) endIdle();
    address = found;
  }

  const services: EngineServices = {
    shell,
    models,
    dataDir: options.dataDir,
    clock,
    reportError,
    userStops,
    allowed,
    help: new CliHelp(shell),
    musePlanUsages: createMusePlanUsages(options.museUsageFile ?? "", clock, reportError),
    exiting: new ExitingProcesses(clock),
    poolOf: (cli) => pools[cli],
    settleIn: () => Promise.all([shell.warmLoginPath(), noticeNetwork()]),
    holdFolder(path) {
      // During the quit, a turn whose process was ended may still try to start a one-shot run.
      if (closed) return;
      // Where the app can't write, an agent can't either.
      attempt(() => {
        mkdirSync(path, { recursive: true });
        heldFolders.add(path);
      });
    },
    ownPrograms() {
      if (closed) throw new Error(QUITTING);
      if (!existsSync(ownPrograms)) ownPrograms = shell.newScratch("programs");
      return ownPrograms;
    },
    rememberSession: (cli, sessionId) => ownership?.remember(cli, sessionId),
    toolRecords: options.toolRecords ?? (() => []),
    start(cli, launch, cwd) {
      if (closed) throw new Error(QUITTING);
      const child = processes.spawn(launch, cwd);
      const started = new CliProcess(child, { clock, cwd, signal: processes.signal });
      ownership?.ownChildProcess(child, cli);
      alive.set(started, cli);
      void started.closed.then(() => alive.delete(started));
      return started;
    },
  };

  /**
   * Ends the processes of every CLI, the parked ones too. A pool forgets a process that has ended, and takes new ones
   * afterwards.
   */
  async function endProcesses(): Promise<void> {
    for (const cli of alive.keys()) cli.kill();
    await Promise.all([...alive.keys()].map((cli) => cli.closed));
  }

  return {
    userStops,

    createAgent: (agentOptions: AgentOptions) => new HeadlessAgent(agentOptions, services, engines),

    /** Ends the parked processes of these sessions or chats, and returns how many. `keepHeld` spares those at work. */
    stopSessions(
      ids: readonly string[],
      { keepHeld, cli }: { keepHeld?: boolean; cli?: AgentCli } = {},
    ): number {
      return poolsOf(cli ? [cli] : AGENT_CLIS).reduce(
        (sum, pool) => sum + pool.stopSessions(ids, { keepHeld }),
        0,
      );
    },

    /** Ends what the user has allowed for the whole chat. */
    forgetAllowed: (chatId: string) => allowed.forget(chatId),

    /** Whether the chat's process has begun a turn by itself, which a `send` with `adopt` would run. */
    hasAdoptable(cli: AgentCli, sessionId: string, chatId: string): boolean {
      return pools[cli]?.adoptable({ sessionId, chatId }) !== undefined;
    },

    /** What that turn may do: its process keeps the access that it was started with. */
    accessToAdopt(cli: AgentCli, sessionId: string, chatId: string): Access | undefined {
      return pools[cli]?.adoptable({ sessionId, chatId })?.firstAccess;
    },

    /** Whether work in the background holds the chat's process, with other rights than a turn with these options has. */
    isHeldOtherwise(cli: AgentCli, owner: Owner, turn: AgentOptions): boolean {
      return pools[cli]?.isHeldOtherwise(accessKey(turn), owner) ?? false;
    },

    /** Ends the process that has begun a turn by itself, when the chat won't run that turn. */
    dropAdoptable(cli: AgentCli, sessionId: string, chatId: string): void {
      pools[cli]?.takeAdoptable({ sessionId, chatId })?.process.kill();
    },

    /** What Muse last reported for the login with these variables; null when no turn has run on it. */
    museUsageOf: (loginEnv: Environment) => services.musePlanUsages.lastUsage(shell.runEnv(loginEnv)),

    setMemoryPressure(level: MemoryPressure): void {
      for (const pool of poolsOf(AGENT_CLIS)) pool.setMemoryPressure(level);
    },

    endIdle,

    /**
     * To be called when one of the CLI's logins has been signed in or out. Several CLIs read their login only when they
     * start, so none of its processes serves another message.
     */
    renewLogins(cli: AgentCli): void {
      for (const [process, its] of alive) if (its === cli) process.hasOldLogin = true;
      pools[cli]?.endIdle();
    },

    endProcesses,

    /**
     * Ends every process for good, and resolves when they are gone. Each leads a process group of its own, so
     * it would outlive the app. Stop the running turns first, or they end as failures.
     */
    async closeAll(): Promise<void> {
      closed = true;
      for (const pool of poolsOf(AGENT_CLIS)) pool.closeAll();
      await endProcesses();
      // This fails for a folder that isn't empty any more, or is gone. Both are fine.
      for (const folder of heldFolders) attempt(() => rmdirSync(folder));
      if (ownPrograms) await rm(ownPrograms, { recursive: true, force: true }).catch(() => {});
    },
  };
}

function systemProcesses({ os }: EngineShell): Processes {
  // Windows has no groups, and there a detached process gets a console window.
  const detached = os !== "win32";
  return {
    spawn({ command, args, env }, cwd) {
      const child = spawn(command, args, { cwd, env: envIn(env, cwd), detached, windowsHide: true });
      guardAgent(child);
      return child;
    },
    signal: stopChild,
  };
}
