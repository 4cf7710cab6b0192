/** What macOS has to allow before anybody can dictate. Reading it asks the user nothing; only their own press does. */
import type { PermissionStatus } from "../../../common/contract/records/app.ts";

export type DictationPermission = "microphone" | "accessibility";

/** `refused`: only the system's own settings can change it now. `waiting`: the user is on the way there. */
export type PermissionState = "granted" | "refused" | "waiting" | "open";

export interface PermissionParts {
  /** None on any other system. */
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

/** The system's answer to a press comes a moment later. */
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
    // A grant restarts the backend, which then can't say for a second.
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
