/**
 * The scripts that agents run as commands or as MCP servers. The build makes one of every `<name>.tool.ts` under
 * `src/`, each a single file that needs nothing but Node.
 */
import { homedir } from "node:os";
import { join } from "node:path";

export const TOOL_SOURCE_SUFFIX = ".tool.ts";
/** Node reads a file with this ending as a module wherever it lies. */
export const TOOL_SCRIPT_SUFFIX = ".mjs";

/** The user's own home, for a script that looks for their files: an agent's login may have moved `HOME`. */
export function userHome(env = process.env): string {
  return env.TAMSEL_HOME || homedir();
}

/** An agent that only reads runs this script, so Node lets it neither write files nor start programs. */
export function canOnlyPrint(): boolean {
  return process.permission?.has("fs.write") === false;
}

/** `resourcesPath` is that of `desktop.app`. */
export function agentToolsDir(resourcesPath: string): string {
  return join(resourcesPath, "agent-tools");
}

/** `name` is the source file's without its suffix, such as "tamsel-memory-cli". */
export function toolScript(toolsDir: string, name: string): string {
  return join(toolsDir, name + TOOL_SCRIPT_SUFFIX);
}
