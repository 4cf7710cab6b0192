/** The accounts on MCP servers: their tokens, and the sessions that chats have open there. */

import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { type Fields, parseJson } from "../../../common/rules/loose-json.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import type { SecretStore } from "../../base/secret-store.ts";
import type { Accounts } from "../accounts.ts";
import { LostSession, RefusedCall, SignedOutError } from "../failures.ts";
import type { ConnectionRow } from "../store.ts";
import type { Credentials, ServerSession, SignInParts } from "./remote-server.ts";

const MASK = "••••••";

interface OpenSession {
  chatId: string;
  accountId: string;
  session: Promise<ServerSession>;
  /** The server may have dropped it. So the next call opens a new one, and those under way still get their answers. */
  isDoubtful?: boolean;
}

export type ServerAccounts = ReturnType<typeof createServerAccounts>;

export function createServerAccounts({
  accounts,
  secrets,
}: {
  accounts: Accounts;
  secrets: Pick<SecretStore, "unlock" | "encrypt" | "decrypt">;
}) {
  const remote = () => import("./remote-server.ts");
  const sessions = new Set<OpenSession>();
  const renewals = new Map<string, Promise<string>>();

  function seal(credentials: Credentials): string {
    try {
      return secrets.encrypt(JSON.stringify(credentials));
    } catch (cause) {
      throw new PlainError("Your computer's secret store is locked. Unlock it and try again.", { cause });
    }
  }

  /** Undefined for a server that asks for no sign-in. */
  function credentialsOf({ secret }: Pick<ConnectionRow, "secret">): Credentials | undefined {
    if (!secret) return undefined;
    const text = secrets.decrypt(secret);
    if (!text)
      throw new PlainError(
        "The account's sign-in can't be read. Unlock your computer's secret store, or reconnect the account.",
      );
    return parseJson(text) as Credentials;
  }

  const tokenOf = (id: string) => credentialsOf(accounts.given(id))?.tokens.access_token ?? "";

  /** Requests that are refused together share one renewal, since most servers take a renewal token only once. */
  async function renew(id: string, refused: string): Promise<string> {
    const held = tokenOf(id);
    if (held !== refused) return held;
    const renewal = renewals.get(id) ?? renewTokens(accounts.given(id)).finally(() => renewals.delete(id));
    renewals.set(id, renewal);
    return renewal;
  }

  async function renewTokens(row: ConnectionRow): Promise<string> {
    const credentials = credentialsOf(row);
    if (!credentials) throw new SignedOutError("the server wants a sign-in now");
    const renewed = await (await remote()).renewTokens(row.address!, credentials);
    accounts.update(row, { secret: seal(renewed) });
    return renewed.tokens.access_token;
  }

  const signingFor = (id: string) => ({
    token: () => tokenOf(id),
    renew: (refused: string) => renew(id, refused),
  });

  function sessionFor({ chatId }: ChatAddress, { id, address }: ConnectionRow): OpenSession {
    const isUsable = (one: OpenSession) => one.chatId === chatId && one.accountId === id && !one.isDoubtful;
    const open = [...sessions].find(isUsable);
    if (open) return open;
    const session = remote().then(({ openSession }) => openSession(address!, signingFor(id)));
    const opened: OpenSession = { chatId, accountId: id, session };
    sessions.add(opened);
    session.catch(() => sessions.delete(opened));
    return opened;
  }

  function close(which: (session: OpenSession) => boolean): void {
    for (const one of [...sessions].filter(which)) {
      sessions.delete(one);
      one.session.then(
        (session) => session.close(),
        () => {},
      );
    }
  }

  return {
    async signIn(parts: SignInParts): Promise<Pick<ConnectionRow, "tools" | "secret">> {
      const { credentials, tools } = await (await remote()).signIn(parts);
      await secrets.unlock();
      return { tools, secret: credentials && seal(credentials) };
    },

    async call(chat: ChatAddress, row: ConnectionRow, tool: string, args: Fields): Promise<unknown> {
      if (row.secret) await secrets.unlock();
      const before = tokenOf(row.id);
      const masked = <Said>(said: Said) =>
        withoutTokens(said, [before, accounts.find(row.id) ? tokenOf(row.id) : ""]);
      async function send(): Promise<object> {
        const open = sessionFor(chat, row);
        try {
          return await (await open.session).call(tool, { ...args });
        } catch (error) {
          open.isDoubtful ||= !(error instanceof PlainError);
          throw error;
        }
      }
      try {
        return masked(
          await send().catch((error) => {
            if (error instanceof LostSession) return send();
            throw error;
          }),
        );
      } catch (error) {
        if (error instanceof RefusedCall) throw new RefusedCall(masked(error.message), { cause: error });
        throw error;
      }
    },

    /** Keeps the tools that the server has now. An empty list isn't kept: no turn gets an account without tools. */
    async renewTools(row: ConnectionRow): Promise<void> {
      const tools = await (await remote()).currentTools(row.address!, signingFor(row.id));
      if (tools.length > 0 && JSON.stringify(tools) !== JSON.stringify(row.tools))
        accounts.update(row, { tools });
    },

    /** Returns whether the server has ended the access. One that asked for no sign-in has none to end. */
    async revoke({ address, secret }: Pick<ConnectionRow, "address" | "secret">): Promise<boolean> {
      const credentials = credentialsOf({ secret });
      return credentials && address ? (await remote()).revokeTokens(address, credentials) : true;
    },

    chatIsIdle: (chatId: string) => close((one) => one.chatId === chatId),
    accountIsGone: (accountId: string) => close((one) => one.accountId === accountId),
    closeAll: () => close(() => true),
  };
}

/** Masks the tokens in a server's answer, since some servers quote what they were sent. */
function withoutTokens<Said>(said: Said, tokens: string[]): Said {
  const text = JSON.stringify(said);
  const told = tokens.filter((token) => token && text.includes(token));
  return told.length > 0
    ? JSON.parse(told.reduce((rest, token) => rest.replaceAll(token, MASK), text))
    : said;
}
