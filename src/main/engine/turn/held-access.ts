/**
 * While background agents work in a chat's process, that process keeps the access it was started with. A
 * message that may do less must not run there, and one that may do more would be refused things. So the chat
 * gives such a message another thread. But a process can also become busy after that was decided, by
 * beginning a turn of its own. Then the message waits here.
 */
import { sleep } from "../../base/clock.ts";
import { HELD_ACCESS_NOTE } from "../engine-constants.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { accessKey } from "../setup/turn-argv.ts";
import { type KeptRunner, ownerOf } from "./kept-runner.ts";
import type { Turn } from "./turn.ts";
import { NOTHING_TO_ADOPT, untilStopped } from "./turn-result.ts";

const LOOK_MS = 500;

/** Returns when no process with another access is busy in the chat any more, or when the turn is stopped. */
export async function awaitAccess(
  turn: Turn,
  { runner, pool }: { runner: KeptRunner; pool: KeptProcessPool },
  newReport: () => Turn,
): Promise<void> {
  const access = accessKey(turn.setup.settings);
  const isHeld = () => pool.isHeldOtherwise(access, ownerOf(turn));
  if (isHeld()) turn.emit({ kind: "note", text: HELD_ACCESS_NOTE });
  while (isHeld() && !turn.stopped) {
    if (pool.adoptable(ownerOf(turn))) await runReport(turn, newReport());
    else await untilStopped(turn, sleep(turn.setup.services.clock, LOOK_MS));
  }

  /** Shows the CLI's report on its agents in the waiting turn, since the chat has no other turn. */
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
