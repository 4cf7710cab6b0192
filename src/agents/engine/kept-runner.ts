import type { TurnResult } from "./agent-events.ts";
import type { RunOneShot } from "./kept-turn.ts";
import type { Owner, PoolRules, WarmClaudePool } from "./processes/kept-process-pool.ts";
import type { TurnSetup } from "./setup/turn-setup.ts";
import type { Turn } from "./turn.ts";

/** How one CLI runs a chat's turns on a process that is kept between them. */
export interface KeptRunner extends PoolRules {
  /** While this variable is "1", every turn is a process of its own: the way out when a release changes the protocol. */
  oneShotSwitch?: string;
  /** The CLI has no one-shot run. Also a turn whose process is not to be kept goes this way. */
  runsEveryTurn?: boolean;
  run(turn: Turn, pool: WarmClaudePool, runOneShot: RunOneShot): Promise<TurnResult>;
  /** Starts the chat's process while the user still types. It sends the CLI nothing. */
  startAhead?(setup: TurnSetup, pool: WarmClaudePool, owner: Owner): StartAhead;
}

export type StartAhead =
  | { ok: true; started: true; reused?: undefined }
  | { ok: true; reused: true; started?: undefined }
  | { ok: false; skipped: "not-warm" | "no-chat" | "busy" | "unknown-model" | "start-failed" };
