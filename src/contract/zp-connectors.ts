/*
 * Types the dashboard's way to the connectors: one request carries an action name with a loosely
 * typed payload, and a bare signal tells of changes without saying which.
 */
import type { Answer } from "./answers.ts";
import { bridgeObject, packed, signal } from "./operations.ts";

export type ConnectorAction =
  | "state"
  | "connect"
  | "reconnect"
  | "cancelConnect"
  | "permissionCatalog"
  | "permissions"
  | "rename"
  | "disconnect"
  | "access"
  | "setAccess"
  | "chatState"
  | "selectChat"
  | "operations";

export interface ConnectorConnection {
  id: string;
  providerId: string;
  label: string;
  identity?: { displayName?: string };
  /** "connected" when it can be used. */
  status: string;
}

/** Each action answers some of these. */
export interface ConnectorFacts {
  providers?: { id: string; name: string }[];
  catalogueVersion?: unknown;
  catalogueError?: unknown;
  connections?: ConnectorConnection[];
  projectId?: string;
  connectionIds?: string[];
  projectConnectionIds?: string[];
  selectedConnectionIds?: string[];
  /**
   * Lets other facts through as unknown, so a misspelled name still compiles.
   */
  [fact: string]: unknown;
}

/**
 * The payload may be left out: request("state") packs to action "state" with an empty payload
 * object.
 */
export const zpConnectors = bridgeObject("zpConnectors", ["dashboard"], {
  request: packed((action: ConnectorAction, payload: Record<string, unknown> = {}) => ({
    action,
    payload,
  })).answers<Answer<ConnectorFacts>>(),
  onChanged: signal(),
});
