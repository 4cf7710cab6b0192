/** Finds or starts the process for a Codex chat's turn. The turn itself: `codex-turn.ts`. */

import { jsonRpcDialect } from "../processes/json-rpc.ts";
import { launchSignature } from "../processes/kept-process.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { type KeptRunner, ownerOf, startEntry, takeForTurn } from "../turn/kept-runner.ts";
import { stoppedBeforeStart, untilStopped } from "../turn/turn-result.ts";
import { lastingSandbox } from "./codex-access.ts";
import { hasAllowRules } from "./codex-rules.ts";
import { CodexServer } from "./codex-server.ts";
import { CodexTurn } from "./codex-turn.ts";

export const CODEX_KEPT: KeptRunner = {
  oneShotSwitch: "TAMSEL_CODEX_EXEC",
  startsTurn: ({ method }) => method === "turn/started",
  adopts: false,

  async run(turn, pool, runOneShot) {
    if (needsOneShot(turn.setup)) {
      // Ends the chat's parked process, which still has the thread open. None has an empty signature.
      pool.keepOnly("", ownerOf(turn));
      return runOneShot();
    }
    await untilStopped(turn, turn.setup.learnFacts());
    if (turn.stopped) return stoppedBeforeStart(turn);
    const { signature, start } = codexLaunch(turn.setup);
    const server = takeForTurn(turn, pool, signature) ?? start(turn.sessionId());
    return server instanceof CodexServer ? new CodexTurn(turn, server, pool, runOneShot).run() : runOneShot();
  },

  /** Opens the thread too, because that starts the user's MCP servers, which takes seconds. */
  startAhead(setup, pool, owner) {
    if (needsOneShot(setup)) return { ok: false, skipped: "not-warm" };
    const { signature, start } = codexLaunch(setup);
    if (pool.keepOnly(signature, owner)) return { ok: true, reused: true };
    const server = start(owner.sessionId);
    if (!server) return { ok: false, skipped: "start-failed" };
    server.unclaimed = !owner.sessionId;
    pool.give(server);
    void server.opened.then((opened) => opened || server.process.kill());
    return { ok: true, started: true };
  },
};

function needsOneShot({ settings, services, env }: TurnSetup): boolean {
  return accessOf(settings).planning && hasAllowRules({ env: env(), home: services.shell.home });
}

function codexLaunch(setup: TurnSetup) {
  const { args } = setup.argv({ kept: true });
  const launch = setup.launch(args);
  const sandbox = lastingSandbox(setup.facts.sandbox, setup.services.shell.home);
  const lasting = setup.argv({ kept: true, sandbox }).args;
  const program = launch.args.slice(0, launch.args.length - args.length);
  const started = launchSignature({ ...launch, args: [...program, ...lasting] }, setup.settings.cwd);
  // Codex starts the user's MCP servers only once, and they may have added one in a terminal. The rest of its settings
  // doesn't count: it changes them by itself, as when it first works in a folder.
  const signature = JSON.stringify([started, setup.facts.config?.mcp_servers]);
  return {
    signature,
    start(sessionId: string): CodexServer | undefined {
      const server = startEntry(setup, launch, jsonRpcDialect("Codex"), signature, CodexServer);
      if (!server) return undefined;
      server.sessionId = sessionId;
      server.opened = server.open(setup);
      return server;
    },
  };
}
