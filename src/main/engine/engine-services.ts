import type { AgentCli } from "../../common/rules/clis/agent-clis.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";
import type { AgentShell, Launch } from "../clis/launch/index.ts";
import type { ProductTool } from "./agent-events.ts";
import type { MusePlanUsages } from "./muse/muse-plan-usage.ts";
import type { CliProcess } from "./processes/cli-process.ts";
import type { ExitingProcesses } from "./processes/exiting-processes.ts";
import type { KeptProcessPool } from "./processes/kept-process-pool.ts";
import type { CliHelp } from "./setup/cli-help.ts";
import type { Catalog } from "./setup/turn-argv.ts";
import type { UserStops } from "./stopping/agent-user-stops.ts";
import type { AllowedForChats } from "./turn/allowed-for-chat.ts";

export type EngineShell = Pick<
  AgentShell,
  "os" | "home" | "warmLoginPath" | "updateOf" | "launchFor" | "runEnv" | "resolveExecutable" | "newScratch"
>;

/** What all agents of the app share. */
export interface EngineServices {
  shell: EngineShell;
  models: Catalog;
  /** The folder in which the app keeps everything, also keys and logins. */
  dataDir: string;
  clock: Clock;
  reportError: ReportError;
  userStops: UserStops;
  allowed: AllowedForChats;
  help: CliHelp;
  musePlanUsages: MusePlanUsages;
  exiting: ExitingProcesses;
  /** Undefined for a CLI that keeps no processes. */
  poolOf(cli: AgentCli): KeptProcessPool | undefined;
  /** Await this before a process is taken or started: the user's variables and the network may be others by now. */
  settleIn(): Promise<unknown>;
  /**
   * Makes an empty folder where there is nothing yet. A sandbox can keep a folder from being written only if
   * it exists. The folder goes when the app quits. An empty one that is there already was left by an app that
   * was killed.
   */
  holdFolder(path: string): void;
  /** The folder of programs that the app writes for its agents until it quits. No sandbox may write there. */
  ownPrograms(): string;
  /** Throws when the system refuses at once. */
  start(cli: AgentCli, launch: Launch, cwd: string): CliProcess;
  rememberSession(cli: AgentCli, sessionId: string): void;
  toolRecords(cli: AgentCli, record: Fields): ProductTool[];
}
