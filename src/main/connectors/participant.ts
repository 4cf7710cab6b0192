/** Gives each turn the accounts that came with its message, and takes them back at its end. */
import { isReadOnly } from "../clis/index.ts";
import type { Turn, TurnHooks, TurnParticipant } from "../turns/index.ts";
import type { ConnectorGrant, ConnectorRuntime } from "./runtime.ts";

const NOT_PREPARED =
  "Tamsel connector access could not be prepared for this turn. The user can check Connectors in Tamsel.\n\n";
const NOT_ALLOWED = {
  schedule:
    "This scheduled run did not start: its schedule changed, or a chosen app is not allowed in this chat. Open Scheduler to check it.",
  repeat:
    "Repeat paused because its saved connector access or source message changed. Open Repeat to review it.",
};

interface ParticipantParts {
  /** Answers undefined while no account was ever connected. */
  load(): Promise<ConnectorRuntime | undefined>;
  /** The script that a CLI runs as an MCP server. */
  bridge: string;
}

export function connectorsParticipant({ load, bridge }: ParticipantParts): TurnParticipant {
  return {
    name: "connectors",
    async launch({ address }) {
      const runtime = await load();
      if (!runtime) return undefined;
      const env = runtime.envForChat(address);
      const servers = await runtime.mcpServersForChat(address);
      const bridges = {
        TAMSEL_MCP_SERVERS: servers.join(),
        TAMSEL_MCP_BRIDGE: bridge,
        TAMSEL_MCP_PROJECT: address.repoPath,
      };
      return {
        env: { ...env, ...(servers.length > 0 && bridges) },
        secrets: env ? [env.TAMSEL_CONNECTORS_CAPABILITY] : [],
      };
    },
    begin: (turn) => turnHooks(turn, load),
    chatDeleted: async (address) => (await load())?.chatDeleted(address),
  };
}

function turnHooks(turn: Turn, load: ParticipantParts["load"]): TurnHooks {
  // In a turn that the app starts for a report, the agent reaches no account.
  const named = turn.trigger === "background_continuation" ? [] : turn.request.connectorConnectionIds;
  let apps: string[] = [];
  let grant: ConnectorGrant | null = null;
  let note: (() => Promise<string>) | undefined;

  return {
    async prepare() {
      const runtime = await load();
      if (!runtime) return;
      const readOnly = isReadOnly(turn.settings.mode);
      turn.onDispose(runtime.beginTurn(turn.address, { connectionIds: named, readOnly }));
      note = async () => NOT_PREPARED;
      apps = runtime.withoutMcp(named ?? []);
      const given = await runtime.forTurn(turn.address, named ?? []).catch(() => undefined);
      if (given === undefined) return;
      grant = given;
      if (given) turn.onDispose(given.revoke);
      note = given ? () => runtime.promptForTurn(given) : undefined;
    },
    brief: () => note?.().catch(() => NOT_PREPARED),
    /** Stops a scheduled run that lacks an account, since nobody is there to notice it. */
    objection: () =>
      turn.trigger === "schedule" && apps.length > (grant?.connectionIds.length ?? 0)
        ? NOT_ALLOWED[turn.request.origin === "schedule" ? "schedule" : "repeat"]
        : undefined,
  };
}
