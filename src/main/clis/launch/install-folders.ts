/** Where installers and package managers put agent CLIs on macOS and Linux, whether or not the PATH knows. */
import { join } from "node:path";
import { isProgram } from "../../../platform/is-program.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { AGENT_BINARIES } from "./agent-binaries.ts";
import { mergePath, splitPath } from "./posix-path.ts";

/** The folders that really hold an agent CLI come last, so whatever the user's own shell decided still wins. */
export function withAgentDirs(pathValue: string, home: string): string {
  const known = new Set(splitPath(pathValue));
  const added = agentInstallDirs(home).filter(
    (folder) => !known.has(folder) && AGENT_BINARIES.some((name) => isProgram(join(folder, name))),
  );
  return added.length > 0 ? mergePath(pathValue, added.join(":")) : pathValue;
}

function agentInstallDirs(home: string): string[] {
  const inHome = (folder: string) => join(home, folder);
  return [
    inHome(".local/bin"),
    "/opt/homebrew/bin",
    "/usr/local/bin",
    "/opt/local/bin",
    inHome("bin"),
    inHome(".bun/bin"),
    inHome(".deno/bin"),
    inHome(".volta/bin"),
    inHome(".asdf/shims"),
    inHome(".npm-global/bin"),
    inHome(".npm-packages/bin"),
    inHome(".yarn/bin"),
    inHome("Library/pnpm"),
    inHome(".claude/local"),
    inHome(".grok/bin"),
    inHome(".kimi-code/bin"),
    inHome(".opencode/bin"),
    ...inEachVersion(inHome(".nvm/versions/node"), "bin"),
    ...inEachVersion(inHome("Library/Application Support/fnm/node-versions"), "installation/bin"),
    ...inEachVersion(inHome(".local/share/mise/installs/node"), "bin"),
  ];
}

/** The greatest name first, so that a computer with several nodes doesn't fall back to its oldest. */
function inEachVersion(parent: string, folder: string): string[] {
  return namesIn(parent)
    .sort()
    .reverse()
    .map((version) => join(parent, version, folder));
}
