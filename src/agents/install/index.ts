export { recordAgentUpdate } from "./agent-update-log.ts";
export { createShellRunner, parseVersion, type ShellRunner } from "./shell-runner.ts";
