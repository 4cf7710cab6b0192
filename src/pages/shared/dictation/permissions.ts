/**
 * The permissions that macOS has to give before the user can dictate. Reading them never asks the user; only
 * `request` does.
 */
import type { PermissionStatus } from "../../../common/contract/records/app.ts";

export type DictationPermission = "microphone" | "accessibility";

/** `refused`: only the system's own settings can change it now. `waiting`: the user is on the way there. */
export type PermissionState = "granted" | "refused" | "waiting" | "open";

export interface PermissionParts {
  /** Empty on other systems than macOS. */
  needed: readonly DictationPermission[];
  status(): Promise<PermissionStatus>;
  request: Record<DictationPermission, () => Promise<unknown>>;
}

export interface DictationPermissions extends Pick<PermissionParts, "needed"> {
  state(permission: DictationPermission): PermissionState;
  hasAll(): boolean;
  onChange(listener: () => void): void;
  /** A read that fails changes nothing. */
  read(): Promise<void>;
  request(permission: DictationPermission): Promise<void>;
}

/** How long after a request the new state is read. */
const ASKED_MS = 400;

export function createDictationPermissions(parts: PermissionParts): DictationPermissions {
  const { needed } = parts;
  const listeners: (() => void)[] = [];
  const asked = new Set<DictationPermission>();
  let status: Partial<PermissionStatus> = {};

  function tell(): void {
    for (const listener of listeners) listener();
  }

  function state(permission: DictationPermission): PermissionState {
    const word = status[permission];
    if (word === "granted") return "granted";
    if (!asked.has(permission)) return "open";
    const isRefused = permission === "microphone" && (word === "denied" || word === "restricted");
    return isRefused ? "refused" : "waiting";
  }

  async function read(): Promise<void> {
    const next = needed.length > 0 && (await parts.status().catch(() => null));
    if (!next) return;
    // A new permission restarts the backend, which knows no state for about a second. The permission still
    // holds.
    const isSilent = next.accessibility === "unknown" && status.accessibility === "granted";
    status = isSilent ? { ...next, accessibility: "granted" } : next;
    tell();
  }

  return {
    needed,
    state,
    read,
    hasAll: () => needed.every((permission) => state(permission) === "granted"),
    onChange: (listener) => void listeners.push(listener),
    async request(permission) {
      asked.add(permission);
      const requested = parts.request[permission]().catch(() => {});
      tell();
      await requested;
      setTimeout(read, ASKED_MS);
    },
  };
}
