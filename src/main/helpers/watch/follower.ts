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
  /** The CLI says that something still runs, though it need not be a helper. */
  lists?(): boolean;
  /** The last look at helpers that end with their turn. */
  turnEnds?(): void;
  /** The process is gone. */
  lost?(): void;
  /** Why none can be stopped by itself. */
  cannotStop?: string;
  /** The helper ends when the CLI says so, not with this answer. */
  stop?(helper: WatchedHelper, process: KeptProcess): Promise<ProcessAnswer>;
}

export interface FollowerParts {
  table: HelperTable;
  clock: Clock;
  userStops: Engine["userStops"];
  /** For what is noticed between two records. */
  onChange(): void;
}

export type Follow = (parts: FollowerParts) => HelperFollower;

export const STOP_TIMEOUT_MS = 5000;

export function refused(error: string): ProcessAnswer {
  return { ok: false, error, closed: false };
}
