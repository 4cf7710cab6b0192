/** One turn of an agent CLI, whichever it is: its process, what it prints, and what is asked of it. */
import { join } from "node:path";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { Clis } from "../clis/index.ts";
import { readClaudeContextReport } from "./claude/claude-context-report.ts";
import { createHeadlessEngine, type HeadlessEngine } from "./headless-engine.ts";
import type { MemoryPressure } from "./processes/kept-process-pool.ts";
import { createMemoryPressureMonitor } from "./processes/memory-pressure.ts";
import { ownAddress } from "./processes/own-address.ts";
import { createOwnershipStore, type Ownership } from "./processes/ownership.ts";
import { productTools } from "./product-tools.ts";

export type { Access } from "./access.ts";
export {
  type AgentEvent,
  type CutShort,
  type EventOf,
  type Resumable,
  type TurnResult,
  turnFailure,
} from "./agent-events.ts";
export type { HeadlessAgent, SendOptions } from "./agent-headless.ts";
export type { AgentOptions, ShellLooks } from "./agent-options.ts";
export { isClaudeCommand } from "./claude/claude-protocol.ts";
export { readClaudeEvent } from "./claude/claude-stream-reader.ts";
export { readCodexContext } from "./codex/codex-log.ts";
export { CLAUDE_CHAT_ENV, contextWindowFor } from "./engine-constants.ts";
export { createHeadlessEngine, type HeadlessEngineOptions } from "./headless-engine.ts";
export type { AgentWatch, KeptProcess } from "./processes/kept-process.ts";
export type { Answer as ProcessAnswer } from "./processes/line-protocol.ts";
export { isFreeLook } from "./turn/free-look.ts";
export { goesBackUp, staysInside } from "./turn/start-up-paths.ts";
export type { ImageBlock, JoinRequest } from "./turn/turn.ts";

type ContextQuestion = Parameters<typeof readClaudeContextReport>[1];

export interface Engine
  extends Domain,
    Omit<HeadlessEngine, "setMemoryPressure" | "endIdle" | "renewLogins" | "closeAll"> {
  /** Hand it every agent CLI that you start outside of the engine, with `ownChildProcess`. */
  readonly ownership: Ownership;
  memoryPressure(): MemoryPressure;
  /** Claude's own account of what fills a thread. It costs no model call. */
  readClaudeContext(question: ContextQuestion): ReturnType<typeof readClaudeContextReport>;
}

export interface EngineNeeds {
  clis: Pick<Clis, "shell" | "models" | "profiles">;
}

export function createEngine(host: Host, { clis }: EngineNeeds): Engine {
  const { dataDir, clock } = host;
  const { shell, models } = clis;
  const ownership = createOwnershipStore(join(dataDir, "agent-notification-sessions.json"), clock);
  const { setMemoryPressure, endIdle, renewLogins, closeAll, ...headless } = createHeadlessEngine({
    ownership,
    shell,
    models,
    dataDir,
    clock,
    reportError: host.errors.reportError,
    museUsageFile: join(dataDir, "agent-muse-usage.json"),
    toolRecords: productTools,
    ownAddress,
  });
  clis.profiles.on("account", renewLogins);
  const pressure = createMemoryPressureMonitor({ os: shell.os, clock, onLevel: setMemoryPressure });

  return {
    ...headless,
    ownership,
    memoryPressure: pressure.level,
    readClaudeContext: (question) => readClaudeContextReport({ shell, clock, ownership }, question),
    startSteps: {
      afterWindow: {
        "memory pressure": pressure.start,
        wakes: () => host.quit.cancelOnQuit(host.desktop.power.on("resume", endIdle)),
      },
    },
    quitSteps: { release: { "memory pressure": pressure.stop, processes: closeAll } },
  };
}
