import { takeLock, type Unlock } from "../../base/programs/process-lock.ts";

/**
 * Keeps installs and updates apart, within this copy of the app and among all copies that share the user's
 * programs. Null while another one runs.
 */
export function takeUpdateLock(home: string): Promise<Unlock | null> {
  return takeLock(`agent-update:${home}`);
}
