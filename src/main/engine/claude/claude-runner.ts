/** Finds or starts the process for a Claude chat's turn. The turn itself: `claude-kept-turn.ts`. */
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import { type TurnResult, turnFailure } from "../agent-events.ts";
import { type KeptProcess, launchSignature } from "../processes/kept-process.ts";
import type { KeptProcessPool, Owner } from "../processes/kept-process-pool.ts";
import type { StartFacts } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { type KeptRunner, ownerOf, type StartAhead, startEntry, takeForTurn } from "../turn/kept-runner.ts";
import type { Turn } from "../turn/turn.ts";
import { NOTHING_TO_ADOPT, stoppedBeforeStart, untilStopped } from "../turn/turn-result.ts";
import { gateClaude } from "./claude-gate.ts";
import { ClaudeKeptTurn } from "./claude-kept-turn.ts";
import { CLAUDE_DIALECT, claudeStartsTurn, control } from "./claude-protocol.ts";
import { claudeShell } from "./claude-shell.ts";
import { forbiddenIn, rulesOnJobs } from "./forbidden.ts";

export const CLAUDE_KEPT: KeptRunner = {
  run: sendWarm,
  startAhead,
  startsPassesAhead: true,
  startsTurn: claudeStartsTurn,
  adopts: true,
};

export async function claudeStartFacts(setup: TurnSetup): Promise<StartFacts> {
  const { settings, services } = setup;
  return {
    knownFlags: await services.help.flagsOf(CLI_FACTS.claude.command, settings.env),
    forbidden: forbiddenIn(setup),
  };
}

async function sendWarm(turn: Turn, pool: KeptProcessPool): Promise<TurnResult> {
  const { setup } = turn;
  const owner = ownerOf(turn);
  if (turn.adopt) {
    const reporting = pool.takeAdoptable(owner);
    if (reporting) return new ClaudeKeptTurn(turn, reporting, pool).run();
    return NOTHING_TO_ADOPT;
  }

  const signature = claudeSignature(setup);
  const parked = takeForTurn(turn, pool, signature);
  if (parked && parked.model !== setup.choice.model && !turn.stopped) await switchModel(turn, parked);
  if (!parked?.process.usable && !turn.stopped) await untilStopped(turn, setup.learnFacts());
  if (turn.stopped) {
    if (parked) pool.give(parked);
    return stoppedBeforeStart(turn);
  }

  const entry = parked?.process.usable ? parked : startWarmClaude(setup, signature, owner);
  if (!entry) return turnFailure("Tamsel could not start Claude.");
  return new ClaudeKeptTurn(turn, entry, pool).run();
}

function startAhead(setup: TurnSetup, pool: KeptProcessPool, owner: Owner): StartAhead {
  const signature = claudeSignature(setup);
  if (pool.has(signature, owner)) return { ok: true, reused: true };
  const entry = startWarmClaude(setup, signature, owner);
  if (!entry) return { ok: false, skipped: "start-failed" };
  pool.give(entry);
  return { ok: true, started: true };
}

/**
 * What a kept process and a turn must have in common. The model doesn't count, because a process can switch
 * it. Nor do facts that take time to learn, because a turn that finds a process never learns them.
 */
function claudeSignature(setup: TurnSetup): string {
  const { args } = setup.argv({
    kept: true,
    sessionId: "",
    copyOf: "",
    knownFlags: [],
    forbidden: forbiddenIn(setup),
  });
  const launch = setup.launch(args.with(args.indexOf("--model") + 1, "<model>"), rulesOnJobs(setup));
  return launchSignature(launch, setup.settings.cwd);
}

function startWarmClaude(setup: TurnSetup, signature: string, { sessionId }: Owner): KeptProcess | undefined {
  const env = { ...claudeShell(setup), ...rulesOnJobs(setup) };
  const launch = setup.launch(setup.argv({ kept: true, sessionId }).args, env);
  const entry = startEntry(setup, launch, CLAUDE_DIALECT, signature);
  if (!entry) return undefined;
  gateClaude(entry, setup);
  return Object.assign(entry, { sessionId, model: setup.choice.model });
}

/** A process that does not confirm the switch is ended, and the turn gets a new one. */
async function switchModel(turn: Turn, entry: KeptProcess): Promise<void> {
  const { model } = turn.setup.choice;
  turn.terminate = () => entry.process.kill();
  // If Claude begins a report meanwhile, the turn reads it first.
  const keep = (record: Fields) => {
    entry.pendingLines.push(record);
    return true;
  };
  entry.holder = { onRecord: keep, onRequest: keep, onClose() {} };
  const answer = await control(entry, { subtype: "set_model", model });
  if (answer.ok) entry.model = model;
  else entry.process.kill();
}
