import { delimiter } from "node:path";
import { type Clock, within } from "../../base/clock.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { LaunchRules } from "./launch-rules.ts";
import type { Variables } from "./session-markers.ts";

/**
 * The user's own PATH and variables. An app that is started from the desktop inherits only the system's folders, and
 * no agent CLI lives there. Asking a shell takes seconds, so it is done in the background. No agent is started through
 * that shell: its start-up files would come between, and may set a variable anew, change the folder, or read the message.
 */
export interface LoginPath {
  /** Never waits. Until the user's PATH has been read, it is the app's own with the install folders. */
  loginPath(): string;
  /** All variables that the user's shell gives to a program. */
  loginEnv(): Variables;
  /** Waits for the first read, or with `fresh` for a new one, but not on a shell that hangs. Never rejects. */
  warmLoginPath(options?: { fresh?: boolean }): Promise<string>;
  /** Forgets the answer, and ends a shell that is still being asked, which the promise waits for. */
  resetLoginPath(): Promise<void>;
}

/** How long a caller waits for the shell. The read goes on after that, for those who ask later. */
const PATIENCE_MS = 10_000;

export function createLoginPath(rules: LaunchRules, env: Variables, clock: Clock): LoginPath {
  const appPath = rules.pathOf(env);
  let answered = "";
  let variables = env;
  let known: string | undefined;
  let hasRead = false;
  let reading: Promise<void> | undefined;
  /** Over when the shell has ended, also after a reset. */
  let asking = Promise.resolve();
  let hasAskedManagers = false;
  let askingManagers = Promise.resolve();
  let stop = new AbortController();

  function loginPath(): string {
    known ??= rules.withAgentDirs(answered || appPath);
    return known;
  }

  function startReading(): Promise<void> {
    const { signal } = stop;
    asking = rules.readLogin(signal).then((found) => {
      if (signal.aborted) return;
      if (found && !(answered && isSameSetup(variables, found.variables))) {
        // Some login shells set the PATH anew, and would lose what the app was started with.
        answered = rules.mergePath(found.path, appPath);
        variables = found.variables ?? env;
      }
      known = undefined;
      hasRead = true;
      hasAskedManagers = false;
      reading = undefined;
    });
    return within(clock, PATIENCE_MS, asking, undefined);
  }

  /** Asks the version managers, even while the shell hangs: what is on the PATH until then can start. */
  async function askManagers(): Promise<void> {
    if (!rules.managers || (hasAskedManagers && !rules.managers.isOutdated)) return;
    const { signal } = stop;
    hasAskedManagers = true;
    await rules.managers.ask({ ...variables, PATH: loginPath() }, signal);
    known = undefined;
    // If the shell has answered meanwhile, its PATH may lead to other managers.
    if (!hasAskedManagers && !signal.aborted) await askManagers();
  }

  return {
    loginPath,
    loginEnv: () => variables,

    async warmLoginPath({ fresh = false } = {}) {
      if (fresh || !hasRead) {
        reading ??= startReading();
        await reading;
      }
      askingManagers = askingManagers.then(askManagers);
      await askingManagers;
      return loginPath();
    },

    resetLoginPath() {
      stop.abort();
      stop = new AbortController();
      reading = undefined;
      hasAskedManagers = false;
      answered = "";
      variables = env;
      known = undefined;
      hasRead = false;
      return asking;
    },
  };
}

/**
 * fnm gives each shell links of its own to the same programs. That is no change: an agent's process is kept only for the
 * variables that it was started with.
 */
function isSameSetup(inUse: Variables, found: Variables = {}): boolean {
  const names = Object.keys({ ...found, ...inUse });
  // Equal values aren't looked up, as a disk may be slow to answer.
  return names.every(
    (name) => found[name] === inUse[name] || placesIn(found[name]) === placesIn(inUse[name]),
  );
}

function placesIn(value = ""): string {
  return value.startsWith("/") ? value.split(delimiter).map(realPathIfMade).join(delimiter) : value;
}
