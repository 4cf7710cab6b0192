import { bridgeObject, packed, request } from "./operations.ts";
import type { ProjectSpace } from "./records/project.ts";

/** The project to share, and the whole project list as the page keeps it. */
export interface RemoteProject {
  path: string;
  name: string;
  spaces: ProjectSpace[];
  activeSpaceId: string;
  activeWorkspaceId: string;
}

export interface RemoteStatus {
  state: "off" | "starting" | "on" | "error";
  error: string;
  mode: "relay" | "local";
  projectName: string;
  origin: string;
  connected: boolean;
  clients: number;
  /** When the pairing link ends; 0 when there is none. */
  expires: number;
  pairingAvailable: boolean;
  pending: { browserId: string; name: string }[];
  approved: { browserId: string; name: string; approvedAt?: number | string }[];
  account: string;
  page: string;
  device: string;
  linkError: string;
}

/** With the picture to point a phone at: of the phone page, or of a link that pairs once. */
export interface RemotePairing extends RemoteStatus {
  pageQr?: string;
  url?: string;
  qr?: string;
}

export const zpRemote = bridgeObject("zpRemote", ["dashboard"], {
  status: request<[], RemoteStatus & { allowed: boolean }>(),
  pairing: request<[], RemotePairing>(),
  start: request<[project: RemoteProject], RemotePairing & { allowed?: false }>(),
  stop: request<[], RemoteStatus>(),
  renew: request<[], RemotePairing>(),
  approve: packed((browserId: string, allow: boolean, name?: string) => ({
    browserId,
    allow,
    name,
  })).answers<RemoteStatus>(),
  revoke: packed((browserId: string) => ({ browserId })).answers<RemoteStatus>(),
});
