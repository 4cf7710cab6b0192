/** Everyone's connected accounts on this computer, and which project and chat may use them, in one file. */
import { statSync } from "node:fs";
import type { ConnectorConnection } from "../../common/contract/connectors.ts";
import { fieldsOf, numberOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { codeOf, readJsonFile, setAside, writeWhole } from "../base/files/whole-file.ts";
import type { Log } from "../base/reporting.ts";

const MAX_BYTES = 2 * 1024 * 1024;
const VERSION = 1;

const STORE_UNAVAILABLE = "Connector storage is unavailable.";
const STORE_FULL = "Connector storage limit reached. Remove older connections.";

/** A tool as an MCP server describes it. The cloud's apps are described alike. */
export interface ConnectorTool {
  name: string;
  description?: string;
  inputSchema?: unknown;
  [more: string]: unknown;
}

interface OwnRow {
  /** The `sub` of the user to whom the row belongs. */
  ownerId: string;
}

export interface ConnectionRow extends OwnRow, Pick<ConnectorConnection, "id" | "providerId" | "label"> {
  /** What the app or the server is called. It stays when the user renames the account. */
  name: string;
  identity: { displayName: string };
  status: "connected" | "expired";
  wantsRights?: boolean;
  settings: { offTools: string[] };
  /** An app's rights. Of a server, only those that it has asked for since it was connected. */
  scopes: string[];
  createdAt: number;
  updatedAt: number;
  /** An app's tools as they were when it was connected. A server's are read again for each agent. */
  tools: ConnectorTool[];
  /** The cloud's own id, for an app. */
  remoteId?: string;
  /** The address, for an MCP server. */
  address?: string;
  /** The server's tokens, encrypted. Missing for one that asks for no sign-in. */
  secret?: string;
}

export interface ProjectRow extends OwnRow {
  /** The project folder's real path. */
  projectId: string;
  connectionIds: string[];
}

export interface ChatRow extends ProjectRow {
  chatId: string;
}

export interface StoreContent {
  connections: ConnectionRow[];
  /** What a project's new chats start with. */
  access: ProjectRow[];
  chats: ChatRow[];
  /** Always empty. The deletion of an account clears the other three. */
  operations: never[];
}

export type ConnectorStore = ReturnType<typeof openConnectorStore>;

export function openConnectorStore({ filePath, log }: { filePath: string; log: Log }) {
  let held: { stamp: string; content: StoreContent } | undefined;

  /** A text that changes with every write of the file, also by another program. */
  function stampOf(): string {
    const found = statSync(filePath, { throwIfNoEntry: false });
    return found ? `${found.ino} ${found.mtimeMs} ${found.size}` : "";
  }

  /** The store's content, which callers must not change. */
  function read(): StoreContent {
    const stamp = stampOf();
    if (held?.stamp !== stamp) held = { stamp, content: load() };
    return held.content;
  }

  function load(): StoreContent {
    const size = statSync(filePath, { throwIfNoEntry: false })?.size ?? 0;
    const found = size > MAX_BYTES ? undefined : readJsonFile(filePath);
    if (found?.state === "missing") return { connections: [], access: [], chats: [], operations: [] };
    const { version, connections, access, chats, operations } = fieldsOf(
      found?.state === "read" && found.value,
    );
    if (version !== VERSION || ![connections, access, chats, operations].every(Array.isArray)) {
      // A file that the disk refused to read may be whole, and a newer Tamsel can read its own. Both stay.
      const isRefused = found?.state === "damaged" && codeOf(found.error) !== "";
      if (!isRefused && numberOf(version) <= VERSION) startAnew();
      throw new PlainError(STORE_UNAVAILABLE);
    }
    return { connections, access, chats, operations } as StoreContent;
  }

  /** Moves a damaged file aside. This call still fails, and the next one finds an empty store. */
  function startAnew(): void {
    try {
      log(`[connectors] the accounts could not be read, and are kept as ${setAside(filePath)}`);
    } catch (error) {
      log(`[connectors] the accounts can't be read, nor moved aside: ${codeOf(error)}`);
    }
  }

  /** `change` gets a copy. When it throws, or the disk refuses the outcome, the file stays as it was. */
  function update<Value>(change: (content: StoreContent) => Value): Value {
    const content = structuredClone(read());
    const value = change(content);
    const text = JSON.stringify({ version: VERSION, ...content });
    if (Buffer.byteLength(text) > MAX_BYTES) throw new PlainError(STORE_FULL);
    try {
      writeWhole(filePath, text, { ownerOnly: true, flush: true });
    } catch (cause) {
      throw new PlainError(STORE_UNAVAILABLE, { cause });
    }
    held = { stamp: stampOf(), content };
    return value;
  }

  return { read, update };
}
