/**
 * The user's accounts in outside apps, and which chats may use them. Apps are reached through the cloud service, by any
 * agent's `tamsel-connectors`. MCP servers are reached from here, by agents that speak MCP.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type ConnectorConnection, zpConnectors } from "../../common/contract/connectors.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { createSocketServer } from "../base/sockets/socket-server.ts";
import { agentToolsDir, toolScript } from "../base/tool-scripts.ts";
import type { FolderUser } from "../projects/index.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { AccountState } from "./accounts.ts";
import type { UpcomingMeetings } from "./calendar.ts";
import { connectorsParticipant } from "./participant.ts";
import type { ConnectorsNeeds } from "./runtime.ts";

/** A tool's result may hold a whole mailbox page. */
const LONGEST_REQUEST = 1_048_576;
const ANSWER_MS = 130_000;

export interface Connectors extends Domain {
  readonly command: AgentCommand;
  readonly participant: TurnParticipant;
  readonly folderUser: FolderUser;
  /**
   * The account of each id, in the order of the ids. The cloud is asked whether the apps still take their
   * sign-ins. Rejects when the accounts can't be read, as when nobody is signed in.
   */
  accountsFor(connectionIds: readonly string[]): Promise<AccountState[]>;
  /** The accounts that are turned on in the chat, whatever their status. Rejects as `accountsFor` does. */
  selectedForChat(chat: ChatAddress): Promise<ConnectorConnection[]>;
  /** Makes exactly these the chat's accounts, and returns them. The chat must be on disk. */
  selectForChat(chat: ChatAddress, connectionIds: readonly string[]): Promise<string[]>;
  /** The calendars are read at most every ten minutes, unless `force` is set. */
  upcomingMeetings(how?: { force?: boolean }): Promise<UpcomingMeetings>;
  /** Takes every access back at once, also from turns that run. The accounts stay connected. */
  signOut(): Promise<void>;
}

export function createConnectors(host: Host, needs: ConnectorsNeeds): Connectors {
  const runtime = onFirstUse(async () => {
    const { createConnectorRuntime } = await import("./runtime.ts");
    return createConnectorRuntime(host, needs, { storeFile, socketPath: socket.path });
  });
  const { load } = runtime;
  const storeFile = join(host.dataDir, "connectors", "accounts.json");
  /** Loads nothing for a user who has never connected an account. */
  const loadIfUsed = async () => (existsSync(storeFile) ? load() : undefined);
  const socket = createSocketServer(host, {
    name: "agent-connectors.sock",
    label: "connectors",
    maxRequestChars: LONGEST_REQUEST,
    maxAnswerMs: ANSWER_MS,
    answer: async (request) => (await load()).commandAnswer(request),
    refuse: (text) => ({ ok: false, text }),
  });
  const signOut = async () => runtime.loaded?.signOut();

  return {
    command: {
      name: "tamsel-connectors",
      // Each tool says for itself whether it reads: see `tool-calls.ts`.
      reads: () => true,
      olderNames: ["quenbar-connectors"],
      wrapperComment: ["Written by Tamsel. Uses accounts selected for the active chat turn."],
      // Only the bridges to MCP servers use this socket. The command itself has another one, with a key that
      // works only while a turn runs.
      socket: {
        name: "agent-mcp.sock",
        label: "mcp",
        prefix: "TAMSEL_MCP",
        maxRequestChars: LONGEST_REQUEST,
        maxAnswerMs: ANSWER_MS,
        answer: async (request, caller) => (await load()).mcpAnswer(request, caller),
        refuse: (text) => ({ ok: false, text }),
      },
    },
    participant: connectorsParticipant({
      load: loadIfUsed,
      bridge: toolScript(agentToolsDir(host.desktop.app.resourcesPath), "tamsel-mcp-bridge"),
    }),
    folderUser: {
      moved: async ({ source, destination }) => (await loadIfUsed())?.projectMoved(source, destination),
      deleted: async ({ repoPaths }) => (await loadIfUsed())?.projectsDeleted(repoPaths),
    },

    accountsFor: async (ids) => (await load()).accountsFor(ids),
    selectedForChat: async (chat) => (await load()).selectedForChat(chat),
    selectForChat: async (...selection) => (await load()).selectForChat(...selection),
    upcomingMeetings: async (how) => (await loadIfUsed())?.upcomingMeetings(how) ?? { meetings: [] },
    signOut,

    operations: (registry) =>
      registry.handle(zpConnectors.members.request, async (_, sent) => (await load()).handle(sent), {
        refused: { ok: false, error: "Connectors can only be managed from the Tamsel dashboard." },
      }),
    startSteps: { serve: { socket: socket.open } },
    quitSteps: { stopIntake: { accounts: signOut, socket: socket.close } },
  };
}
