import type { Answer } from "./answers.ts";
import { bridgeObject, packed, signal } from "./operations.ts";

export interface ConnectorConnection {
  id: string;
  /** "composio:" and the app's id, or an MCP server's name. */
  providerId: string;
  /** The app's or the server's own name. */
  name: string;
  /** The user's name for the account; empty when it has none. */
  label: string;
  identity: { displayName: string };
  /** "connected" when it can be used, "expired" when it must sign in again. */
  status: string;
  /** The server has refused a call until the user signs in again and allows more. */
  wantsRights: boolean;
  /** An MCP server, which not every agent can use. */
  isServer: boolean;
}

/** An app that can be connected. */
export interface ConnectorApp {
  id: string;
  name: string;
  description: string;
}

export interface ConnectorToolSwitch {
  name: string;
  description: string;
  isOn: boolean;
}

/** All facts that the actions answer with. Each action gives some of them. */
interface AllFacts {
  providers: ConnectorApp[];
  catalogueVersion: string;
  /** Why the apps could not be listed, as a sentence. The connected accounts are listed all the same. */
  catalogueError: string;
  connections: ConnectorConnection[];
  /** The app or server whose sign-in waits for the user's browser; empty when none does. */
  signingIn: string;
  connection: ConnectorConnection;
  /** Something that the user has to know although it worked. */
  warning: string;
  tools: ConnectorToolSwitch[];
  projectId: string;
  /** What a new chat of the project starts with. */
  connectionIds: string[];
  projectConnectionIds: string[];
  selectedConnectionIds: string[];
}

type Facts<Name extends keyof AllFacts> = Pick<AllFacts, Name>;
type ProjectFacts = Facts<"projectId" | "connections" | "projectConnectionIds" | "selectedConnectionIds">;

/** What each action takes and answers. */
export interface ConnectorActions {
  state(): Facts<"providers" | "catalogueVersion" | "catalogueError" | "connections" | "signingIn">;
  /** Answers when the sign-in is over. For an MCP server, the user gives a name and an address. */
  connect(what: { providerId: string } | { name: string; address: string }): Facts<"connection">;
  reconnect(which: { connectionId: string }): Facts<"connection">;
  cancelConnect(): object;
  permissionCatalog(which: { connectionId: string }): Facts<"tools">;
  permissions(change: { connectionId: string; offTools: string[] }): Facts<"tools">;
  rename(change: { connectionId: string; label: string }): Facts<"connection">;
  disconnect(which: { connectionId: string }): Facts<"warning">;
  access(which: { projectId: string }): ProjectFacts & Facts<"connectionIds">;
  setAccess(change: { projectId: string; connectionIds: string[] }): ProjectFacts & Facts<"connectionIds">;
  chatState(which: { projectId: string; chatId: string }): ProjectFacts;
  selectChat(change: {
    projectId: string;
    chatId: string;
    connectionIds: string[];
  }): Facts<"selectedConnectionIds">;
}

export type ConnectorAction = keyof ConnectorActions;
export type ConnectorFacts = Partial<AllFacts>;

/** An action with its payload, as `request` takes them. */
type ConnectorCall = {
  [Action in ConnectorAction]: [action: Action, ...payload: Parameters<ConnectorActions[Action]>];
}[ConnectorAction];

/** Pages ask through `askConnectors`, which knows what each action answers. */
export const zpConnectors = bridgeObject("zpConnectors", ["dashboard"], {
  request: packed((...[action, payload]: ConnectorCall) => ({ action, payload: payload ?? {} })).answers<
    Answer<ConnectorFacts>
  >(),
  onChanged: signal(),
});
