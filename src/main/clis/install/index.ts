export { recordAgentUpdate } from "./agent-update-log.ts";
export { registerInstallOperations } from "./install-operations.ts";
export { createShellRunner, isInstalled, type ShellRunner } from "./shell-runner.ts";

export const loadUpdater = () => import("./update-clis.ts");
