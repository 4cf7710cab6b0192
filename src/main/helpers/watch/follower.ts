import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import type { Engine, KeptProcess, ProcessAnswer } from "../../engine/index.ts";
import type { HelperTable } from "./helper-table.ts";
import type { WatchedHelper } from "./watched-helper.ts";

/** Reads what one CLI's process says of its helpers. A record that it doesn't know changes nothing. */
export interface HelperFollower {
  read(record: Fields): void;
  /** Whether a record of a parked process is a helper's own work, and opens no turn of the chat. */
  claims?(record: Fields): boolean;
  /** Whether the CLI says that something still runs, which need not be a helper. */
  lists?(): boolean;
  /** Called at a turn's end, for a last look at helpers that end with it. */
  turnEnds?(): void;
  /** Called when the process is gone. */
  lost?(): void;
  /** Why one of this CLI's helpers can't be stopped by itself. */
  cannotStop?: string;
  /** Asks the CLI to stop a helper. The helper ends when the CLI says so, not with this answer. */
  stop?(helper: WatchedHelper, process: KeptProcess): Promise<ProcessAnswer>;
}

export interface FollowerParts {
  table: HelperTable;
  clock: Clock;
  userStops: Engine["userStops"];
  /** Called after a change that was noticed between two records. */
  onChange(): void;
  /** Called when all that runs is about to be ended, though the process goes on. */
  onCut(): void;
}

export type Follow = (parts: FollowerParts) => HelperFollower;

export const STOP_TIMEOUT_MS = 5000;

export function refused(error: string): ProcessAnswer {
  return { ok: false, error, closed: false };
}
