import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Launch } from "../../clis/launch/index.ts";
import type { Access } from "../access.ts";
import { LineProtocol } from "./line-protocol.ts";

/** A chat's CLI process that outlives its turns. */
export class KeptProcess extends LineProtocol {
  /** What it was started with: a running CLI can't take a new mode, login or environment. */
  signature = "";
  /** Empty until it is known. */
  sessionId = "";
  /** The chat's id, which finds the process while the chat has no session. */
  keptFor = "";
  /** It was started ahead, and opened a session that its chat has not heard of yet. */
  unclaimed = false;
  /** The model it runs now, for a CLI that can switch. */
  model = "";
  /** What its first turn was allowed to do. Later turns may have other settings, but no other access. */
  firstAccess?: Access;
  /** In US dollars, for a CLI that reports one running total over all its turns. */
  costTotal = 0;
  /** A sentence for the user, when the app has ended the process for something that it did. */
  endedBecause = "";
  watch?: AgentWatch;
  /** A turn that the CLI began by itself while it was parked, for the turn that takes the process next. */
  pendingLines: Fields[] = [];

  /** Whether a turn with this signature would start just such a process now. */
  fits(signature: string): boolean {
    return this.signature === signature && !this.process.hasOldLogin;
  }
}

/** Follows the background agents in one process beyond their turn. The engine only consults it. */
export interface AgentWatch {
  /** An agent that it follows still runs. */
  busy(): boolean;
  /** Whether a record of a parked process is its agents' own work. */
  claims(record: Fields): boolean;
  /** A turn has let go of the process, and only the watch still hears its agents. More may come in the same moment. */
  released(): void;
  /** The CLI began a turn by itself, which the chat should run with `adopt`. */
  wantsTurn(): void;
  /** Whether it will report on all of this work, so that the turn need not wait for it. */
  releasable(tasks: readonly Fields[], pendingTaskIds: readonly string[]): boolean;
}

/** Everything a process is started with, except the session it resumes. */
export function launchSignature({ command, args, env }: Launch, cwd: string): string {
  const variables = Object.keys(env)
    .sort()
    .map((name) => [name, env[name]]);
  return JSON.stringify([args, cwd, command, variables]);
}

/** Whether a parked process is still busy: background agents work in it, or it has begun a turn by itself. */
export function isHeld(entry: KeptProcess): boolean {
  return entry.pendingLines.length > 0 || Boolean(entry.watch?.busy());
}
