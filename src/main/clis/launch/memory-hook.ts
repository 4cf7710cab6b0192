import { agentToolsDir, toolScript } from "../../base/tool-scripts.ts";
import { shellQuote } from "./posix-line.ts";

/** What the app adds to the hooks in a folder's Claude settings, so that Claude is told what the project has learnt. */
export function memoryHooks(app: { execPath: string; resourcesPath: string }) {
  const script = toolScript(agentToolsDir(app.resourcesPath), "tamsel-memory-hook");
  const command = [app.execPath, script].map(shellQuote).join(" ");
  // The shell's test spares a start of Node where the script would say nothing.
  const unless = (test: string) => [{ type: "command", command: `[ ${test} ] || ${command}` }];
  return {
    UserPromptSubmit: [{ hooks: unless('-z "$TAMSEL_MEMORY_REPO" ] || [ "$TAMSEL_MANAGED_TURN" = 1') }],
    PostToolUse: [
      { matcher: "Read|Edit|Write|MultiEdit|NotebookEdit", hooks: unless('-z "$TAMSEL_MEMORY_REPO"') },
    ],
  };
}
