/**
 * The real CLIs that the app is tried against. Another one is a row here and a folder of its id, with the `Wire` of
 * its model service and any `*.cases.ts` of its own. The main paths run for every row.
 */
import type { AgentCli } from "../../src/common/rules/clis/agent-clis.ts";
import { REAL_CLAUDE } from "./claude/real-claude.ts";
import { REAL_CODEX } from "./codex/real-codex.ts";
import type { Wire } from "./model-server.ts";
import { REAL_OPENCODE } from "./opencode/real-opencode.ts";

export interface RealCli {
  id: AgentCli;
  npmPackage: string;
  version: string;
  /** The program, from the `node_modules` of its install. */
  program: string;
  /** The model that its chats begin with. */
  choiceId: string;
  wire: Wire;
  /** The main paths that this CLI has no means for. Each is a part of their names, with the reason. */
  skips?: Record<string, string>;
  /** Points the CLI in this home folder at the model server. Returns the variables that the CLI needs. */
  configure(home: string, serverUrl: string, setting: CliSetting): Record<string, string>;
}

export interface CliSetting {
  /** How the CLI is signed in, with a made-up login. By default it has a key. */
  login?: "key" | "subscription" | "none";
  /** The user's own settings, in the CLI's terms. */
  userSettings?: object;
}

export const REAL_CLIS: readonly RealCli[] = [REAL_CLAUDE, REAL_CODEX, REAL_OPENCODE];

/** Names the version that is tried in place of the CLI's own: `TAMSEL_REAL_CODEX=latest`. */
export function versionVariable({ id }: RealCli): string {
  return `TAMSEL_REAL_${id.toUpperCase()}`;
}

export function installName(cli: RealCli): string {
  return `${cli.id}-${process.env[versionVariable(cli)] || cli.version}`;
}
