import type { Launch } from "../../clis/launch/index.ts";
import type { TurnResult } from "../agent-events.ts";
import { HELD_SETTINGS_NOTE } from "../engine-constants.ts";
import { KeptProcess } from "../processes/kept-process.ts";
import type { KeptProcessPool, Owner, PoolRules } from "../processes/kept-process-pool.ts";
import type { Dialect } from "../processes/line-protocol.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import type { RunOneShot } from "./kept-turn.ts";
import type { Turn } from "./turn.ts";

/** How one CLI runs a chat's turns on a process that is kept between them. */
export interface KeptRunner extends PoolRules {
  /**
   * The name of an environment variable. While it is "1", every turn is a one-shot run: the way out when a
   * release of the CLI changes its protocol.
   */
  oneShotSwitch?: string;
  /** Also runs turns whose process isn't kept, because the CLI's one-shot run is slow or missing. */
  runsEveryTurn?: boolean;
  /** A process may be started ahead for a pass too: it is held to the same limits as a one-shot run. */
  startsPassesAhead?: true;
  run(turn: Turn, pool: KeptProcessPool, runOneShot: RunOneShot): Promise<TurnResult>;
  /** Starts the chat's process while the user still types. It begins no turn. */
  startAhead?(setup: TurnSetup, pool: KeptProcessPool, owner: Owner): StartAhead;
}

export type StartAhead =
  | { ok: true; started: true; reused?: undefined }
  | { ok: true; reused: true; started?: undefined }
  | { ok: false; skipped: "not-warm" | "no-chat" | "busy" | "unknown-model" | "start-failed" };

export function ownerOf(turn: Turn): Owner {
  return { sessionId: turn.sessionId(), chatId: turn.setup.settings.keptFor };
}

/** The chat's parked process. The user is told when background agents hold it under earlier settings. */
export function takeForTurn(turn: Turn, pool: KeptProcessPool, signature: string): KeptProcess | undefined {
  const parked = pool.take(signature, ownerOf(turn));
  if (parked && !parked.fits(signature)) turn.emit({ kind: "note", text: HELD_SETTINGS_NOTE });
  return parked;
}

/** Starts a process that can be kept. Undefined when the system refuses, which is reported. */
export function startEntry<Entry extends KeptProcess = KeptProcess>(
  { services, choice, settings, folder }: TurnSetup,
  launch: Launch,
  dialect: Dialect,
  signature: string,
  Kind = KeptProcess as new (
    ...parts: ConstructorParameters<typeof KeptProcess>
  ) => Entry,
): Entry | undefined {
  try {
    const entry = new Kind(services.start(choice.cli, launch, folder), dialect, services.clock);
    return Object.assign(entry, { signature, keptFor: settings.keptFor });
  } catch (error) {
    services.reportError("agent-start", error);
    return undefined;
  }
}
