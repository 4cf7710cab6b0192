import type { CancelTimer } from "../../base/clock.ts";
import type { CliProcess } from "../processes/cli-process.ts";
import type { Turn } from "./turn.ts";
import type { TurnReader } from "./turn-reader.ts";

export interface TimeLimit {
  struck: boolean;
  cancel: CancelTimer;
}

/** Kills the process when the turn's time limit runs out, and so ends the turn. Chat turns have no limit. */
export function startTimeLimit(turn: Turn, cli: CliProcess, reader: TurnReader): TimeLimit {
  const { services, settings } = turn.setup;
  const limit: TimeLimit = { struck: false, cancel() {} };
  if (settings.timeoutMs === 0) return limit;
  limit.cancel = services.clock.after(settings.timeoutMs, () => {
    limit.struck = true;
    cli.killNow();
    if (!turn.stopped) reader.reportError("The turn took too long and was stopped.");
  });
  return limit;
}
