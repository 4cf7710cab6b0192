/** A chat's agent uses a tool of an account. Every call is checked anew, so whatever the user takes back is gone at once. */

import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Analytics } from "../base/analytics.ts";
import { type Clock, within } from "../base/clock.ts";
import type { Log } from "../base/reporting.ts";
import { statusOf } from "../cloud/index.ts";
import { type Accounts, fullName, isServer } from "./accounts.ts";
import type { ChatAccess } from "./chat-access.ts";
import type { CloudApps } from "./cloud-apps.ts";
import { kindOf, SignedOutError, TooFewRights } from "./failures.ts";
import type { ServerAccounts } from "./servers/server-accounts.ts";
import type { ConnectionRow, ConnectorTool } from "./store.ts";

/**
 * A server's tools change, and an agent waits for them before it says a word. Those that come later are there for
 * the next process.
 */
const NEW_TOOLS_WAIT_MS = 300;

export interface ToolCallParts {
  accounts: Accounts;
  access: ChatAccess;
  apps: CloudApps;
  servers: ServerAccounts;
  analytics: Analytics;
  log: Log;
}

export type ToolCalls = ReturnType<typeof createToolCalls>;

export function createToolCalls({ accounts, access, apps, servers, analytics, log }: ToolCallParts) {
  /** Throws a sentence for the agent when the chat may not use the account now. */
  async function usable(chat: ChatAddress, accountId: unknown): Promise<ConnectionRow> {
    if (!accounts.ownerId()) throw new PlainError("The user has signed out of Tamsel.");
    const selected = await accounts.selectedFor(chat.repoPath, chat.chatId);
    const turn = access.turnOf(chat);
    if (!turn) throw new PlainError("Accounts can be used only while this chat's agent answers a message.");
    if (turn.ownerId !== accounts.ownerId())
      throw new PlainError("Another user has signed in to Tamsel since this message was sent.");
    const row = accounts.find(accountId);
    if (!row) throw new PlainError("There is no such account. The user may have disconnected it.");
    if (!selected.some(({ id }) => id === row.id))
      throw new PlainError(`The user has not turned on ${fullName(row)} for this chat.`);
    const isGiven = isServer(row) ? (turn.named?.has(row.id) ?? true) : turn.granted.has(row.id);
    if (!isGiven)
      throw new PlainError(
        `${fullName(row)} was not turned on for this message. Its next message can use it.`,
      );
    if (row.status !== "connected") throw needsSignIn(row);
    return row;
  }

  async function call(chat: ChatAddress, accountId: unknown, tool: string, args: Fields): Promise<unknown> {
    const row = await usable(chat, accountId);
    if (row.settings.offTools.includes(tool))
      throw new PlainError(`The user has switched off ${tool} for ${fullName(row)}.`);
    const known = row.tools.find(({ name }) => name === tool);
    if (row.tools.length > 0 && !known) throw new PlainError(`${fullName(row)} has no tool ${tool}.`);
    const onlyReads = fieldsOf(known?.annotations).readOnlyHint === true;
    if (access.turnOf(chat)?.readOnly && !onlyReads)
      throw new PlainError(
        `This chat only plans, and ${tool} may change something. Ask the user to switch to Build.`,
      );

    const counted = {
      provider_id: isServer(row) ? "mcp" : row.providerId,
      operation_kind: onlyReads ? "read" : "write",
    };
    analytics.track("connector_tool_started", counted);
    try {
      const answer = isServer(row)
        ? await servers.call(chat, row, tool, args)
        : await apps.execute(row.remoteId ?? "", tool, args);
      analytics.track("connector_tool_completed", counted);
      return answer;
    } catch (error) {
      analytics.track("connector_tool_failed", counted);
      log(`[connectors] a tool call failed: ${kindOf(error)}`);
      throw forAgent(row, error);
    }
  }

  function forAgent(row: ConnectionRow, error: unknown): Error {
    if (error instanceof PlainError) return error;
    if (error instanceof SignedOutError) {
      accounts.expire(row);
      return needsSignIn(row);
    }
    if (error instanceof TooFewRights) {
      accounts.wantRights(row, error.scopes);
      return new PlainError(
        `${fullName(row)} wants more rights for this. The user can give them in Tamsel, in Connectors, with Reconnect.`,
      );
    }
    const status = statusOf(error);
    // The agent hears what is wrong with its request, since only the agent can mend it.
    if (status >= 400 && status < 500 && error instanceof Error) return new PlainError(error.message);
    return new PlainError(
      `${fullName(row)} gave no answer. What you asked for may have been done all the same, so look before you try again.`,
    );
  }

  return { usable, call };
}

export function toolsOf({ tools, settings }: ConnectionRow): ConnectorTool[] {
  return tools.filter(({ name }) => !settings.offTools.includes(name));
}

/** A request of `tamsel-connectors`, from a chat that has shown its key. */
export async function answerCommand(
  { accounts, access, calls }: { accounts: Accounts; access: ChatAccess; calls: ToolCalls },
  chat: ChatAddress,
  { command, account, tool, args }: Fields,
): Promise<object> {
  if (command === "accounts") {
    const granted = access.turnOf(chat)?.granted ?? new Set();
    const selected = await accounts.selectedFor(chat.repoPath, chat.chatId);
    const usable = selected.filter((row) => granted.has(row.id));
    return {
      accounts: usable.map((row) => ({ id: row.id, name: fullName(row), status: row.status })),
    };
  }
  if (command === "call") return { result: await calls.call(chat, account, String(tool), fieldsOf(args)) };
  if (command !== "tools") throw new PlainError("Unknown command.");

  const tools = toolsOf(await calls.usable(chat, account));
  if (!tool) return { tools: tools.map(({ name, description }) => ({ name, description })) };
  const found = tools.find(({ name }) => name === tool);
  if (!found) throw new PlainError(`The account has no tool ${tool}.`);
  return { tool: found };
}

/** A request of the bridge that a CLI runs as an MCP server. */
export async function answerBridge(
  parts: Pick<ToolCallParts, "accounts" | "servers"> & { calls: ToolCalls; clock: Clock },
  chat: ChatAddress,
  { server, ask, tool, args }: Fields,
): Promise<object> {
  const { accounts, calls, servers, clock } = parts;
  const row = accounts.list().find((one) => isServer(one) && one.name === server);
  if (ask === "call") return { result: await calls.call(chat, row?.id, String(tool), fieldsOf(args)) };
  // The tools are listed also between turns, because a CLI may be started before its message is sent.
  const selected = await accounts.selectedFor(chat.repoPath, chat.chatId);
  if (!row || !selected.some(({ id }) => id === row.id)) return { tools: [] };
  const renewal = servers.renewTools(row).catch(() => {});
  await within(clock, NEW_TOOLS_WAIT_MS, renewal, undefined);
  return { tools: toolsOf(accounts.find(row.id) ?? row) };
}

function needsSignIn(row: ConnectionRow): PlainError {
  return new PlainError(
    `${fullName(row)} needs to sign in again. The user can reconnect it in Tamsel, in Connectors.`,
  );
}
