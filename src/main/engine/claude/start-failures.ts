/** The reasons for which Claude ends before it has read its message, and which the app can do something about. */
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Turn } from "../turn/turn.ts";
import { type Ending, failedEnding, lostSessionEnding } from "../turn/turn-result.ts";

const NO_SESSION = /^No conversation found with session ID/m;
/** The app goes by Claude's words and not by its own user id, because Claude has exceptions to this rule. */
const REFUSES_ROOT = /cannot be used with root\/sudo privileges/;

const ROOT_MESSAGE =
  "Claude Code refuses full access when it runs as root. Start Tamsel as an ordinary user, or choose Planner.";

export function isLostSession(result: Fields): boolean {
  return result.startup_failure_reason === "resume_target_not_found";
}

/**
 * An older Claude tells of a lost session only on its error output. And a process that was started ahead may
 * have printed its result when nobody listened.
 */
export function startFailureIn(stderr: string, turn: Turn): Ending | undefined {
  if (NO_SESSION.test(stderr)) return lostSessionEnding(turn);
  return REFUSES_ROOT.test(stderr) ? failedEnding(turn, ROOT_MESSAGE) : undefined;
}
