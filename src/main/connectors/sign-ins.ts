/** Connecting an account. One sign-in waits at a time, and one that is cancelled leaves nothing behind. */
import { randomBytes } from "node:crypto";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Clock } from "../base/clock.ts";
import { type Accounts, isServer } from "./accounts.ts";
import type { CloudApps } from "./cloud-apps.ts";
import type { ServerAccounts } from "./servers/server-accounts.ts";
import { serverAddress } from "./servers/server-address.ts";
import type { ConnectionRow } from "./store.ts";

const PATIENCE_MS = 5 * 60_000;
const POLL_MS = 1000;
const CANCELLED = "The sign-in was cancelled.";

export interface SignInsParts {
  accounts: Accounts;
  apps: CloudApps;
  servers: ServerAccounts;
  clock: Clock;
  openExternal(url: string): Promise<void>;
  changed(): void;
}

/** What a sign-in tells of the account. */
type Found = Pick<ConnectionRow, "tools"> &
  Partial<Pick<ConnectionRow, "remoteId" | "address" | "secret" | "scopes" | "identity">>;

interface SignedIn {
  found: Found;
  /** Ends the access that was given, for a sign-in that comes to nothing after all. */
  undo(): Promise<unknown>;
}

interface Attempt {
  name: string;
  controller: AbortController;
}

export type SignIns = ReturnType<typeof createSignIns>;

export function createSignIns(parts: SignInsParts) {
  const { accounts, apps, servers, clock, changed } = parts;
  let waiting: Attempt | undefined;

  /** `save` runs only when the same user is still signed in and has not cancelled. */
  async function attempt(
    name: string,
    signIn: (signal: AbortSignal) => Promise<SignedIn>,
    save: (found: Found) => ConnectionRow,
  ): Promise<ConnectionRow> {
    const owner = accounts.signedInOwner();
    cancel();
    const controller = new AbortController();
    const own = { name, controller };
    waiting = own;
    const stopClock = clock.after(PATIENCE_MS, () =>
      controller.abort(new PlainError("The sign-in took too long. Try again.")),
    );
    changed();
    let undo: SignedIn["undo"] | undefined;
    try {
      const signedIn = await signIn(controller.signal);
      undo = signedIn.undo;
      if (accounts.ownerId() !== owner) controller.abort(new PlainError(CANCELLED));
      controller.signal.throwIfAborted();
      return save(signedIn.found);
    } catch (error) {
      undo?.().catch(() => {});
      throw controller.signal.aborted ? controller.signal.reason : error;
    } finally {
      stopClock();
      if (waiting === own) waiting = undefined;
      changed();
    }
  }

  function cancel(): void {
    waiting?.controller.abort(new PlainError(CANCELLED));
  }

  async function signInToApp(app: string, signal: AbortSignal): Promise<SignedIn> {
    const owner = accounts.ownerId();
    const { id, url, abandon } = await apps.connect(app, signal);
    try {
      await openBrowser(url);
      for (;;) {
        await pause(signal);
        if (accounts.ownerId() !== owner) throw new PlainError(CANCELLED);
        // A failed look is repeated, so a short loss of the network does no harm.
        const found = await apps.connection(id, signal).catch(() => undefined);
        if (found?.status === "failed")
          throw new PlainError("The app did not let Tamsel in. Try again, and allow it there.");
        if (found?.status !== "connected") continue;
        const { displayName, scopes } = found;
        // An account whose tools can't be listed is connected all the same. They are asked for again later.
        const tools = await apps.tools(id).catch(() => []);
        return { found: { remoteId: id, tools, scopes, identity: { displayName } }, undo: abandon };
      }
    } catch (error) {
      abandon().catch(() => {});
      throw error;
    }
  }

  function pause(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      signal.throwIfAborted();
      const stopClock = clock.after(POLL_MS, resolve);
      signal.addEventListener("abort", () => {
        stopClock();
        reject(signal.reason);
      });
    });
  }

  async function openBrowser(url: string): Promise<void> {
    await parts.openExternal(url).catch((cause) => {
      throw new PlainError("Could not open your browser.", { cause });
    });
  }

  const signInToServer =
    (address: string, scopes: string[] = []) =>
    async (signal: AbortSignal): Promise<SignedIn> => {
      const signedIn = await servers.signIn({ address, scopes, openExternal: openBrowser, signal });
      const found = { address, ...signedIn };
      return { found, undo: () => servers.revoke(found) };
    };

  async function connectApp(providerId: string): Promise<ConnectionRow> {
    const app = providerId.replace(/^composio:/, "");
    const { apps: offered } = await apps.catalogue();
    const { name } = offered.find(({ id }) => id === app) ?? {};
    if (!name) throw new PlainError("This app is no longer offered.");
    return attempt(
      name,
      (signal) => signInToApp(app, signal),
      (found) => {
        const same = accounts
          .list()
          .find(
            (row) =>
              row.providerId === providerId &&
              row.identity.displayName !== "" &&
              row.identity.displayName === found.identity?.displayName,
          );
        return same ? renewed(same, found) : accounts.add(newRow({ providerId, name, ...found }));
      },
    );
  }

  async function connectServer(typedName: string, typedAddress: string): Promise<ConnectionRow> {
    const name = freeName(typedName.trim());
    const address = serverAddress(typedAddress);
    const identity = { displayName: new URL(address).host };
    return attempt(name, signInToServer(address), (found) =>
      accounts.add(newRow({ providerId: name, name: freeName(name), identity, ...found })),
    );
  }

  /** Checks a new server's name. It must be unique, because the CLIs call the server's tools by it. */
  function freeName(name: string): string {
    if (!/^[\w-]{1,40}$/.test(name))
      throw new PlainError("Give the server a name of letters, digits, _ and -, such as notes.");
    if (/^tamsel_/i.test(name))
      throw new PlainError("Names that begin with tamsel_ are taken by Tamsel itself.");
    const isTaken = accounts
      .list()
      .some((row) => isServer(row) && row.name.toLowerCase() === name.toLowerCase());
    if (isTaken) throw new PlainError(`You have a server named ${name} already.`);
    return name;
  }

  async function reconnect(row: ConnectionRow): Promise<ConnectionRow> {
    const signIn = row.address
      ? signInToServer(row.address, row.scopes)
      : (signal: AbortSignal) => signInToApp(row.providerId.replace(/^composio:/, ""), signal);
    return attempt(row.name, signIn, (found) => {
      const [before, now] = [row.identity.displayName, found.identity?.displayName];
      // Otherwise chats and schedules that use this account would go on with somebody else's.
      if (before && now && before !== now)
        throw new PlainError(`You signed in as ${now}. Connect that as an account of its own.`);
      return renewed(row, found);
    });
  }

  /** The account after a new sign-in. It keeps its id, by which chats and schedules know it. */
  function renewed(row: ConnectionRow, found: Found): ConnectionRow {
    const updated = accounts.update(row, {
      ...found,
      status: "connected",
      wantsRights: false,
      updatedAt: clock.now(),
    });
    servers.accountIsGone(row.id);
    // The former access is ended, if the other side can be reached.
    const told = row.remoteId ? apps.disconnect(row.remoteId) : servers.revoke(row);
    told.catch(() => {});
    return updated;
  }

  function newRow(known: Found & Pick<ConnectionRow, "providerId" | "name">): Omit<ConnectionRow, "ownerId"> {
    // The id is short and readable, because agents type it.
    const id = `${known.providerId.replace(/^.*:/, "").toLowerCase()}-${randomBytes(4).toString("hex")}`;
    const now = clock.now();
    return {
      id,
      label: "",
      identity: { displayName: "" },
      scopes: [],
      status: "connected",
      settings: { offTools: [] },
      createdAt: now,
      updatedAt: now,
      ...known,
    };
  }

  return {
    /** The name of the account whose sign-in waits for the user's browser, or empty. */
    waitingFor: () => waiting?.name ?? "",
    cancel,
    reconnect,
    connect: ({ providerId, name, address }: Fields) =>
      providerId ? connectApp(textOf(providerId)) : connectServer(textOf(name), textOf(address)),
  };
}
