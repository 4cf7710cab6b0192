/**
 * Keeps the computer awake while agents work. Sleep would suspend a CLI in the middle of its turn, and a display that
 * turns off locks the keychain. An open terminal doesn't count: it may stay open for days.
 */

import type { CancelTimer } from "../base/clock.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { TurnParticipant, Turns } from "../turns/index.ts";

const MIN_BATTERY_PERCENT = 10;
const CAFFEINATE_POLL_MS = 60_000;
/** Starting the program that holds the computer halts the app, and would delay an answer's first words. */
const HOLD_AFTER_MS = 5000;

export interface KeepAwake extends Domain {
  readonly participant: TurnParticipant;
  /** Notes an agent's work outside a turn. It counts until the returned function is called. */
  noteAgentRun(): () => void;
}

export function createKeepAwake(
  { clock, desktop, settings }: Pick<Host, "clock" | "desktop" | "settings">,
  { work }: { work: Pick<Turns["work"], "all"> },
): KeepAwake {
  const runs = new Set<object>();
  let isStopped = false;
  let release: (() => void) | null = null;
  let cancelRecheck: CancelTimer | null = null;

  /**
   * Subagents and jobs work on after their turn. So does a command, but it may be a server, which never ends. What has
   * ended stays in the record until its chat could be told, and that may be never.
   */
  const isAnyLeft = () => work.all.some(({ kind, ending }) => kind !== "command" && !ending);
  const isWanted = () => !isStopped && (runs.size > 0 || isAnyLeft()) && settings.isOn("agentCaffeinate");

  async function refresh(): Promise<void> {
    // While the charge is unknown, the computer is held: a wrong hold ends at the next look, but a wrong
    // release may cut a turn short.
    const percent = isWanted() ? await desktop.power.batteryPercent() : null;
    // Asked again, because the last agent may have ended during the reading.
    const wanted = isWanted();
    if (wanted && (percent ?? 100) > MIN_BATTERY_PERCENT) release ??= desktop.power.keepAwake();
    else {
      release?.();
      release = null;
    }
    // The timer also runs while a low battery has ended the hold, to notice the charger.
    if (wanted) cancelRecheck ??= clock.every(CAFFEINATE_POLL_MS, refresh);
    else {
      cancelRecheck?.();
      cancelRecheck = null;
    }
  }

  function noteAgentRun(): () => void {
    const run = {};
    runs.add(run);
    const cancel = clock.after(HOLD_AFTER_MS, refresh);
    return () => {
      cancel();
      runs.delete(run);
      void refresh();
    };
  }

  function stop(): Promise<void> {
    isStopped = true;
    return refresh();
  }

  settings.onSwitch("agentCaffeinate", refresh);

  return {
    noteAgentRun,
    participant: { name: "keep-awake", begin: (turn) => void turn.onDispose(noteAgentRun()) },
    quitSteps: { release: { hold: stop } },
  };
}
