/** Finds or starts the process for a turn of Grok, Kimi, OpenCode or Cursor. The turn itself: `acp-turn.ts`. */
import { messageOf } from "../../base/page-registry.ts";
import { type TurnResult, turnFailure } from "../agent-events.ts";
import { isChatTurn } from "../agent-options.ts";
import { isHeld, launchSignature } from "../processes/kept-process.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { type KeptRunner, ownerOf, takeForTurn } from "../turn/kept-runner.ts";
import type { RunOneShot } from "../turn/kept-turn.ts";
import type { Turn } from "../turn/turn.ts";
import { NOTHING_TO_ADOPT, stoppedBeforeStart, untilStopped } from "../turn/turn-result.ts";
import { type AcpCli, acpAccess } from "./acp-clis.ts";
import { acpStartsTurn } from "./acp-records.ts";
import { AcpServer } from "./acp-server.ts";
import { AcpTurn } from "./acp-turn.ts";

export function acpEngine(cli: AcpCli): { reader: AcpCli["reader"]; kept: KeptRunner } {
  const kept: KeptRunner = {
    run: (turn, pool, runOneShot) => run(cli, turn, pool, runOneShot),
    startsTurn: acpStartsTurn,
    adopts: cli.adopts ?? false,
    oneShotSwitch: cli.oneShotSwitch,
    runsEveryTurn: !cli.oneShotSwitch,
  };
  return { reader: cli.reader, kept };
}

async function run(
  cli: AcpCli,
  turn: Turn,
  pool: KeptProcessPool,
  runOneShot: RunOneShot,
): Promise<TurnResult> {
  const { setup } = turn;
  const { services, choice, settings } = setup;
  const access = acpAccess(setup, cli);
  const plan = {
    cli,
    access,
    settings: cli.settings(setup, access),
    ...(cli.oneShotSwitch && { runOneShot }),
  };
  const runOn = (server: AcpServer, startAnew?: RunOneShot) =>
    new AcpTurn(turn, server, pool, { ...plan, startAnew }).run();
  const owner = ownerOf(turn);
  if (turn.adopt) {
    const reporting = pool.takeAdoptable(owner);
    return reporting instanceof AcpServer ? runOn(reporting) : NOTHING_TO_ADOPT;
  }

  const { args } = setup.argv({ kept: true, sessionId: owner.sessionId });
  const launch = (more: string[] = []) => setup.launch([...args, ...more], cli.env?.(access));
  // Worked out before `learnFacts`, which adds variables that differ for every process. Their meaning follows
  // from the access and the folders, which are in the signature.
  const signature = JSON.stringify([launchSignature(launch(), settings.cwd), access, settings.extraDirs]);
  const parked = isChatTurn(settings) && takeForTurn(turn, pool, signature);
  if (parked instanceof AcpServer)
    return runOn(parked, isHeld(parked) ? undefined : () => run(cli, turn, pool, runOneShot));

  let server: AcpServer;
  try {
    const port = cli.ownPort?.();
    await untilStopped(turn, Promise.all([port, cli.verify?.(setup), setup.learnFacts()]));
    if (turn.stopped) return stoppedBeforeStart(turn);
    const started = launch(await port);
    const process = services.start(choice.cli, started, setup.folder);
    server = new AcpServer(process, services.clock, { cli, access, launch: started });
  } catch (error) {
    return cli.oneShotSwitch
      ? runOneShot()
      : failedToStart(turn, messageOf(error) || `${cli.name} could not start.`);
  }
  return runOn(Object.assign(server, { signature }));
}

function failedToStart(turn: Turn, message: string): TurnResult {
  turn.settled = true;
  if (!turn.stopped) turn.emit({ kind: "error", message });
  turn.emit({ kind: "done" });
  return { ...turnFailure(message), sessionId: turn.sessionId() };
}
