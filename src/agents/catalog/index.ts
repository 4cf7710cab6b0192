export {
  agyPrintTimeout,
  buildCoderCommand,
  buildReviewerArgv,
  GROK_ENV,
  leanClaudeArgs,
  tomlEscape,
} from "./agent-command-lines.ts";
export { modelFor } from "./agent-cursor-effort.ts";
export { type AgentModels, createAgentModels } from "./agent-models.ts";
export { CHEAP_MODEL, type ModelRow } from "./built-in-models.ts";
export { type ModelParts, registerModelOperations } from "./model-operations.ts";
export type { Offer } from "./offer-tables.ts";
