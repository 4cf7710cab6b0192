/** The signed-in user's accounts, and the projects and chats that may use them. Nobody sees another user's. */
import { basename, dirname, isAbsolute, join } from "node:path";
import type { ConnectorConnection } from "../../common/contract/connectors.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Account } from "../base/account.ts";
import { realFolder, rewriteRootPath } from "../projects/index.ts";
import { SIGN_IN } from "./failures.ts";
import type { ChatRow, ConnectionRow, ConnectorStore, ProjectRow } from "./store.ts";

const MOST_IDS = 128;

const ACCOUNT_GONE = "This account is no longer connected.";

export interface AccountState {
  id: string;
  /** The app's name, with the account's own in brackets. Empty for an account that is gone. */
  name: string;
  status: "connected" | "expired" | "missing";
}

export interface AccountsParts {
  store: ConnectorStore;
  account: Pick<Account, "currentUser">;
  hasChat(address: ChatAddress): boolean;
  /** Called after every change. */
  changed(): void;
}

export type Accounts = ReturnType<typeof createAccounts>;

export function createAccounts({ store, account, hasChat, changed }: AccountsParts) {
  /** Empty when nobody is signed in. */
  const ownerId = () => account.currentUser()?.sub ?? "";

  function signedInOwner(): string {
    const owner = ownerId();
    if (!owner) throw new PlainError(SIGN_IN);
    return owner;
  }

  const isOwn = (row: { ownerId: string }) => row.ownerId === ownerId();
  const list = () => (ownerId() ? store.read().connections.filter(isOwn) : []);
  const find = (id: unknown) => list().find((row) => row.id === id);

  function given(id: unknown): ConnectionRow {
    signedInOwner();
    const row = find(id);
    if (!row) throw new PlainError(ACCOUNT_GONE);
    return row;
  }

  /** Changes an account's row. Throws when the account was disconnected in the meantime. */
  function update({ id, ownerId }: ConnectionRow, change: Partial<ConnectionRow>): ConnectionRow {
    const updated = store.update(({ connections }) => {
      const found = connections.find((one) => one.id === id && one.ownerId === ownerId);
      if (!found) throw new PlainError(ACCOUNT_GONE);
      return Object.assign(found, change);
    });
    changed();
    return updated;
  }

  /** Saves an account's trouble. Never throws: trouble that can't be saved is met again by the next call. */
  function note(row: ConnectionRow, trouble: Partial<ConnectionRow>): void {
    try {
      if (find(row.id)) update(row, trouble);
    } catch {}
  }

  const expire = (row: ConnectionRow) => note(row, { status: "expired" });

  /** The user gives these rights by signing in again. Until then the account does what needs none of them. */
  function wantRights(row: ConnectionRow, scopes: readonly string[]): void {
    note(row, { wantsRights: true, scopes: [...new Set([...row.scopes, ...scopes])] });
  }

  function add(row: Omit<ConnectionRow, "ownerId">): ConnectionRow {
    const added = { ...row, ownerId: signedInOwner() };
    store.update(({ connections }) => void connections.push(added));
    changed();
    return added;
  }

  function remove(id: string): void {
    given(id);
    store.update((content) => {
      content.connections = content.connections.filter((row) => row.id !== id);
      for (const row of [...content.access, ...content.chats])
        row.connectionIds = row.connectionIds.filter((one) => one !== id);
    });
    changed();
  }

  function knownIds(connectionIds: unknown): string[] {
    const wanted = idsIn(connectionIds);
    return list()
      .map(({ id }) => id)
      .filter((id) => wanted.includes(id));
  }

  async function startingWith(projectId: string): Promise<string[]> {
    const project = await realProject(projectId);
    const row = store.read().access.find((one) => isOwn(one) && one.projectId === project);
    return knownIds(row?.connectionIds ?? []);
  }

  async function startWith(projectId: string, connectionIds: unknown): Promise<void> {
    const row = {
      ownerId: signedInOwner(),
      projectId: await realProject(projectId),
      connectionIds: knownIds(connectionIds),
    };
    store.update((content) => {
      content.access = [
        ...content.access.filter((one) => !(isOwn(one) && one.projectId === row.projectId)),
        row,
      ];
    });
    changed();
  }

  async function selectedFor(repoPath: string, chatId: string): Promise<ConnectionRow[]> {
    signedInOwner();
    const project = await realProject(repoPath);
    const row = store
      .read()
      .chats.find((one) => isOwn(one) && one.projectId === project && one.chatId === chatId);
    return list().filter(({ id }) => row?.connectionIds.includes(id));
  }

  async function select(repoPath: string, chatId: string, connectionIds: unknown): Promise<string[]> {
    const owner = signedInOwner();
    const ids = knownIds(connectionIds);
    const projectId = await realProject(repoPath);
    if (!hasChat({ repoPath, chatId })) throw new PlainError("That chat is gone.");
    const isOfChat = (one: ChatRow) =>
      one.ownerId === owner && one.projectId === projectId && one.chatId === chatId;
    // Every run of a schedule comes here, mostly without any account. Then nothing needs to be written.
    if (ids.length === 0 && !store.read().chats.some(isOfChat)) return ids;
    store.update((content) => {
      const others = content.chats.filter((one) => !isOfChat(one));
      const row = { ownerId: owner, projectId, chatId, connectionIds: ids };
      content.chats = ids.length > 0 ? [...others, row] : others;
    });
    changed();
    return ids;
  }

  /** Changes the rows of all users, since a folder is moved or deleted for all of them. */
  function changeProjects(change: <Row extends ProjectRow>(rows: Row[]) => Row[]): void {
    const { access, chats } = store.read();
    if (access.length + chats.length === 0) return;
    store.update((content) => {
      content.access = change(content.access);
      content.chats = change(content.chats);
    });
  }

  return {
    ownerId,
    signedInOwner,
    list,
    find,
    given,
    add,
    update,
    expire,
    wantRights,
    remove,
    startingWith,
    startWith,
    selectedFor,
    select,

    statesOf(connectionIds: readonly string[]): AccountState[] {
      signedInOwner();
      return connectionIds.map((id) => {
        const row = find(id);
        return row ? { id, name: fullName(row), status: row.status } : { id, name: "", status: "missing" };
      });
    },

    async chatDeleted({ repoPath, chatId }: ChatAddress): Promise<void> {
      const projectId = await realFolder(repoPath);
      const isGone = (row: ChatRow) => row.chatId === chatId && row.projectId === projectId;
      if (!store.read().chats.some(isGone)) return;
      store.update((content) => {
        content.chats = content.chats.filter((row) => !isGone(row));
      });
    },
    async projectMoved(source: string, destination: string): Promise<void> {
      const [from, to] = await Promise.all([formerPath(source), realFolder(destination)]);
      changeProjects((rows) =>
        rows.map((row) => ({ ...row, projectId: rewriteRootPath(row.projectId, from, to) })),
      );
    },
    async projectsDeleted(repoPaths: readonly string[]): Promise<void> {
      const gone = await Promise.all(repoPaths.map(formerPath));
      changeProjects((rows) => rows.filter((row) => !gone.includes(row.projectId)));
    },
  };
}

export function idsIn(connectionIds: unknown): string[] {
  const isList = Array.isArray(connectionIds) && connectionIds.length <= MOST_IDS;
  if (!isList || !connectionIds.every((id) => typeof id === "string"))
    throw new PlainError("Invalid connector selection.");
  return [...new Set<string>(connectionIds)];
}

export function isServer(row: Pick<ConnectionRow, "address">): boolean {
  return row.address !== undefined;
}

export function fullName({ name, label, identity }: ConnectionRow): string {
  const own = label || identity.displayName;
  return own ? `${name} (${own})` : name;
}

export function asShown(row: ConnectionRow): ConnectorConnection {
  const { id, providerId, name, label, identity, status, wantsRights = false } = row;
  return { id, providerId, name, label, identity, status, wantsRights, isServer: isServer(row) };
}

async function realProject(path: string): Promise<string> {
  const real = isAbsolute(path) ? await realFolder(path) : "";
  if (!real) throw new PlainError("Invalid project.");
  return real;
}

/** The real path of a folder that is no longer there. */
async function formerPath(folder: string): Promise<string> {
  return join(await realFolder(dirname(folder)), basename(folder));
}
