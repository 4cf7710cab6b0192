export {
  DEFAULT_MODE,
  isReadOnly,
  type ModePaths,
  menuModes,
  modePaths,
  modesArgument,
  promptForMode,
  resolveModeId,
} from "./agent-modes.ts";
export { AGY_TURN_REMINDER, AGY_WORK_STYLE, ASK_RATHER_THAN_ASSUME, RESPONSE_STYLE } from "./mode-prompts.ts";
