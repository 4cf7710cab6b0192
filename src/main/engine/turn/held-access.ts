/**
 * Background agents hold a chat's process, and with it what that may do. A message that may do less must not run there,
 * and one that may do more would be turned away. A chat gives such a message another thread, but a process may begin a
 * turn of its own after that was decided, and then the message waits for it.
 */
import { sleep } from "../../base/clock.ts";
import { HELD_ACCESS_NOTE } from "../engine-constants.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { accessKey } from "../setup/turn-argv.ts";
import { type KeptRunner, ownerOf } from "./kept-runner.ts";
import type { Turn } from "./turn.ts";
import { NOTHING_TO_ADOPT, untilStopped } from "./turn-result.ts";

const LOOK_MS = 500;

/** Returns when the turn can have a process of its own access, or is stopped. */
export async function awaitAccess(
  turn: Turn,
  { runner, pool }: { runner: KeptRunner; pool: KeptProcessPool },
  newReport: () => Turn,
): Promise<void> {
  const access = accessKey(turn.setup.settings);
  const isHeld = () => pool.isHeldOtherwise(access, ownerOf(turn));
  if (isHeld()) turn.emit({ kind: "note", text: HELD_ACCESS_NOTE });
  while (isHeld() && !turn.stopped) {
    if (pool.hasAdoptable(ownerOf(turn))) await runReport(turn, newReport());
    else await untilStopped(turn, sleep(turn.setup.services.clock, LOOK_MS));
  }

  /** The CLI reports on its agents while the message waits, and the chat has no other turn to show that in. */
  async function runReport(turn: Turn, report: Turn): Promise<void> {
    const { emit } = report;
    report.emit = (event) => event.kind !== "done" && emit(event);
    turn.terminate = () => {
      report.stopped = true;
      report.terminate?.();
    };
    await runner.run(report, pool, async () => NOTHING_TO_ADOPT);
  }
}
