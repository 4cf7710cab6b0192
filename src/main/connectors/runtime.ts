/** Connectors at work, put together when they are first needed. */

import { zpConnectors } from "../../common/contract/connectors.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { type Fields, fieldsOf, listOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Host } from "../base/host.ts";
import type { Chats } from "../chats/index.ts";
import type { Cloud } from "../cloud/index.ts";
import { asShown, createAccounts, idsIn, isServer } from "./accounts.ts";
import { createAppStatuses } from "./app-statuses.ts";
import { createCalendar } from "./calendar.ts";
import { createChatAccess } from "./chat-access.ts";
import { createCloudApps } from "./cloud-apps.ts";
import { kindOf } from "./failures.ts";
import { createPageActions } from "./page-actions.ts";
import { createServerAccounts } from "./servers/server-accounts.ts";
import { createSignIns } from "./sign-ins.ts";
import { openConnectorStore } from "./store.ts";
import { answerBridge, answerCommand, createToolCalls } from "./tool-calls.ts";
import { turnNote } from "./turn-note.ts";

export interface ConnectorsNeeds {
  chats: Chats;
  cloud: Pick<Cloud, "auth" | "config">;
}

/** What one turn may use of the cloud's apps. */
export interface ConnectorGrant {
  env: Record<"TAMSEL_CONNECTORS_SOCKET" | "TAMSEL_CONNECTORS_CAPABILITY", string>;
  connectionIds: string[];
  revoke(): void;
}

const UNKNOWN_KEY = "Tamsel does not know this chat. Send it a message in Tamsel, then try again.";

export type ConnectorRuntime = ReturnType<typeof createConnectorRuntime>;

export function createConnectorRuntime(
  host: Host,
  { chats, cloud }: ConnectorsNeeds,
  { storeFile, socketPath }: { storeFile: string; socketPath(): string },
) {
  const { clock, log, analytics, secrets } = host;
  const changed = () => host.pages.push(zpConnectors.members.onChanged, undefined);
  const store = openConnectorStore({ filePath: storeFile, log });
  const accounts = createAccounts({
    store,
    account: host.account,
    hasChat: chats.hasChat,
    changed,
  });
  const access = createChatAccess();
  const apps = createCloudApps({ cloud, env: host.env });
  const servers = createServerAccounts({ accounts, secrets });
  const calls = createToolCalls({ accounts, access, apps, servers, analytics, log });
  const openExternal = (url: string) => host.desktop.shell.openExternal(url);
  const signIns = createSignIns({ accounts, apps, servers, clock, openExternal, changed });
  const statuses = createAppStatuses({ accounts, apps, clock });
  const handle = createPageActions({
    accounts,
    apps,
    servers,
    signIns,
    statuses,
    clock,
    analytics,
    log,
    changed,
  });

  /** Leaves out the accounts on MCP servers, which need no grant. */
  function withoutMcp(connectionIds: readonly string[]): string[] {
    const onServers = accounts.list().filter(isServer);
    return connectionIds.filter((id) => !onServers.some((row) => row.id === id));
  }

  function envForChat(address: ChatAddress): ConnectorGrant["env"] | null {
    const key = access.heldKey(address);
    const path = socketPath();
    return key && path ? { TAMSEL_CONNECTORS_SOCKET: path, TAMSEL_CONNECTORS_CAPABILITY: key } : null;
  }

  return {
    handle,
    withoutMcp,
    envForChat,
    upcomingMeetings: createCalendar({ accounts, apps, clock, log }),
    chatDeleted: (chat: ChatAddress) =>
      accounts
        .chatDeleted(chat)
        .catch((error) => log(`[connectors] a deleted chat is still listed: ${kindOf(error)}`)),
    projectMoved: accounts.projectMoved,
    projectsDeleted: accounts.projectsDeleted,
    async accountsFor(connectionIds: readonly string[]) {
      await statuses.check(connectionIds);
      return accounts.statesOf(connectionIds);
    },
    selectedForChat: async ({ repoPath, chatId }: ChatAddress) =>
      (await accounts.selectedFor(repoPath, chatId)).map(asShown),
    selectForChat: ({ repoPath, chatId }: ChatAddress, connectionIds: readonly string[]) =>
      accounts.select(repoPath, chatId, connectionIds),

    /** Lets the chat's agent reach accounts until the turn ends. Returns the function that ends this. */
    beginTurn(address: ChatAddress, turn: { connectionIds: unknown; readOnly: boolean }): () => void {
      const { connectionIds, readOnly } = turn;
      // A list in a wrong form names no account.
      const named = connectionIds === undefined ? null : listOf(connectionIds);
      const end = access.begin(address, { ownerId: accounts.ownerId(), named, readOnly });
      return () => {
        end();
        servers.chatIsIdle(address.chatId);
      };
    },

    /** Null for a chat that has no key and needs none. */
    async forTurn(address: ChatAddress, selectedIds: unknown): Promise<ConnectorGrant | null> {
      const wanted = withoutMcp(idsIn(selectedIds));
      if (!accounts.ownerId() || (wanted.length === 0 && !access.heldKey(address))) return null;
      const selected = wanted.length > 0 ? await accounts.selectedFor(address.repoPath, address.chatId) : [];
      const connectionIds = selected.map(({ id }) => id).filter((id) => wanted.includes(id));
      if (connectionIds.length > 0) access.keyOf(address);
      const env = envForChat(address);
      if (!env && connectionIds.length > 0) throw new Error("the connectors' socket is closed");
      return env && { env, connectionIds, revoke: access.grant(address, connectionIds) };
    },
    promptForTurn: ({ connectionIds }: ConnectorGrant) => turnNote({ accounts, apps, clock }, connectionIds),

    /** The servers' names. Sorted, because a CLI's process is kept only while they stay the same. */
    async mcpServersForChat({ repoPath, chatId }: ChatAddress): Promise<string[]> {
      try {
        const selected = accounts.ownerId() ? await accounts.selectedFor(repoPath, chatId) : [];
        return selected
          .filter((row) => isServer(row) && row.tools.length > 0)
          .map(({ name }) => name)
          .sort();
      } catch (error) {
        log(`[connectors] a chat's servers could not be read: ${kindOf(error)}`);
        return [];
      }
    },

    /** Answers `tamsel-connectors`. Only the key decides which chat is meant. */
    async commandAnswer(sent: unknown): Promise<object> {
      const { key, ...request } = fieldsOf(sent);
      return answered(async () => {
        const chat = access.chatOf(key);
        if (!chat) throw new PlainError(UNKNOWN_KEY);
        return answerCommand({ accounts, access, calls }, chat, request);
      });
    },
    mcpAnswer: (request: Fields, chat: ChatAddress) =>
      answered(() => answerBridge({ accounts, calls, servers, clock }, chat, request)),

    /** Ends keys, sessions and the sign-in that waits. No account is forgotten. */
    async signOut(): Promise<void> {
      signIns.cancel();
      access.endAll();
      servers.closeAll();
    },
  };

  async function answered(work: () => Promise<object>): Promise<object> {
    try {
      return { ok: true, ...(await work()) };
    } catch (error) {
      if (error instanceof PlainError) return { ok: false, text: error.message };
      log(`[connectors] a request of an agent failed: ${kindOf(error)}`);
      return { ok: false, text: "Tamsel could not answer." };
    }
  }
}
