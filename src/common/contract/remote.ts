import { bridgeObject, packed, request } from "./operations.ts";
import type { ProjectSpace } from "./records/project.ts";

export interface RemoteProject {
  path: string;
  name: string;
  /** The shared project with its rows. Any other in the list is ignored. */
  spaces: ProjectSpace[];
}

export interface RemoteStatus {
  state: "off" | "starting" | "on" | "error";
  error: string;
  mode: "relay" | "local";
  projectName: string;
  /** Where the phone page is served on this computer; empty with the relay. */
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

export interface RemotePairing extends RemoteStatus {
  /** The phone page's address as a picture for a phone's camera. */
  pageQr?: string;
  /** Without the relay: the link that lets one browser of this computer in. */
  url?: string;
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
