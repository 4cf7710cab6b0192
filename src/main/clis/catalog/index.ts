export {
  agyPrintTimeout,
  buildCoderCommand,
  buildReviewerArgv,
  GROK_ENV,
  leanClaudeSettings,
} from "./agent-command-lines.ts";
export { modelFor } from "./agent-cursor-effort.ts";
export { type AgentModels, createAgentModels } from "./agent-models.ts";
export {
  type AutoCandidate,
  type AutoDecision,
  coderPrompt,
  deciderChoiceFor,
  type ReviewedSize,
  readDecision,
  reviewerPrompt,
  supportsAuto,
} from "./auto-model.ts";
export { CHEAP_MODEL } from "./built-in-models.ts";
export type { CheckRequest } from "./claude/check-schedule.ts";
export { CLAUDE_LIST_QUESTION } from "./claude/claude-answers.ts";
export { createClaudeCheck } from "./claude/claude-check.ts";
export { createAdminListSync } from "./lists/admin-list.ts";
export { fileCache } from "./lists/list-rules.ts";
export { createLiveLists } from "./lists/live-lists.ts";
export { registerModelOperations } from "./model-operations.ts";
