export type {
  AgentEvent,
  EventOf,
  TurnResult,
} from "./agent-events.ts";
export type { HeadlessAgent, SendOptions } from "./agent-headless.ts";
export type { AgentOptions } from "./agent-options.ts";
export { readClaudeContextReport } from "./claude/claude-context-report.ts";
export { readClaudeEvent } from "./claude/claude-stream-reader.ts";
export { readCodexContext } from "./codex/codex-log.ts";
export { createEngine, type Engine, type EngineOptions } from "./engine.ts";
export { CLAUDE_CHAT_ENV, contextWindowFor } from "./engine-constants.ts";
export type { MemoryPressure } from "./processes/kept-process-pool.ts";
export type { Answer as ProcessAnswer } from "./processes/line-protocol.ts";
export { createMemoryPressureMonitor } from "./processes/memory-pressure.ts";
export { createOwnershipStore, type Ownership } from "./processes/ownership.ts";
export type { AgentWatch, WarmEntry as KeptProcess } from "./processes/warm-entry.ts";
export { productTools } from "./product-tools.ts";
export type { ImageBlock, JoinRequest } from "./turn/turn.ts";
