/**
 * Where those CLIs keep a sign-in that have no command to tell or end it. These files are tested and deleted
 * by name, never opened.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import type { Environment } from "../../base/system.ts";

/** The files that exist for the login which a run with this whole environment is on. */
export function credentialFiles(cli: AgentCli, env: Environment, home: string): string[] {
  switch (cli) {
    case "agy":
      return [join(env.HOME || home, ".gemini", "antigravity-cli", "antigravity-oauth-token")].filter(
        existsSync,
      );
    case "muse":
      return [join(env.XDG_CONFIG_HOME || join(home, ".config"), "muse", "auth.json")].filter(existsSync);
    case "kimi": {
      const folder = join(env.KIMI_CODE_HOME || join(home, ".kimi-code"), "credentials");
      return namesIn(folder).flatMap((name) => (name.endsWith(".json") ? join(folder, name) : []));
    }
    case "claude":
    case "codex":
    case "grok":
    case "opencode":
    case "cursor":
      return [];
  }
}
