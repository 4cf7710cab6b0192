import type { Environment } from "../../base/system.ts";

export type Variables = Record<string, string>;

const SESSION_MARKERS = new Set([
  "CLAUDECODE",
  "CLAUDE_PID",
  "CLAUDE_EFFORT",
  "CODEX_SANDBOX",
  "CODEX_SANDBOX_NETWORK_DISABLED",
  // Each turn is given its own. An inherited one would open meetings to a chat that may no longer read them.
  "TAMSEL_MEETINGS_DB",
  "TAMSEL_CONNECTORS_CAPABILITY",
]);

/**
 * Variables in which a terminal, a shell, npm or git tells its children where they work. An agent would take
 * that place for its own. Some users also set git's in their start-up files, for a repository of settings:
 * every agent would then commit there. And on a Mac, each shell would take up the session of the window that
 * the app was started in. The last ones are what prompts and histories call a shell.
 */
const PLACE_NOTES = new Set([
  "_",
  "PWD",
  "OLDPWD",
  "SHLVL",
  "INIT_CWD",
  "TERM_PROGRAM",
  "TERM_PROGRAM_VERSION",
  "TERM_SESSION_ID",
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_COMMON_DIR",
  "GIT_INDEX_FILE",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_NAMESPACE",
  "GIT_PREFIX",
  "STARSHIP_SESSION_KEY",
  "POSH_SESSION_ID",
  "ATUIN_SESSION",
  "MCFLY_SESSION_ID",
]);

/** The account service's address and key, and the port that drives the app's pages, also under the earlier prefix. */
const APP_SECRETS = /^(TAMSEL|QUENBAR)_((DEV_)?CLOUD_|DEVTOOLS_PORT$)/i;

/**
 * The app is often started from a terminal inside an agent's session. A CLI that finds that session's markers takes
 * itself for a nested child and, for one, stops saving its transcript. The app's own secrets stay behind too: an agent
 * may print its environment, or hand it to a project's scripts.
 */
export function stripInheritedAgentSession(env: Environment = {}): Variables {
  return variablesOf(
    env,
    (name) => !isSessionMarker(name) && !PLACE_NOTES.has(name) && !APP_SECRETS.test(name),
  );
}

export function withoutPlaceNotes(env: Environment): Variables {
  return variablesOf(env, (name) => !PLACE_NOTES.has(name));
}

/** A copy with those variables that are set and wanted. */
export function variablesOf(env: Environment, isWanted: (name: string) => boolean): Variables {
  return Object.fromEntries(
    Object.entries(env).filter(
      (entry): entry is [string, string] => entry[1] !== undefined && isWanted(entry[0]),
    ),
  );
}

function isSessionMarker(name: string): boolean {
  const isUsersOwnSetting = name === "CLAUDE_CODE_GIT_BASH_PATH";
  return SESSION_MARKERS.has(name) || (name.startsWith("CLAUDE_CODE_") && !isUsersOwnSetting);
}
