import { afterStart } from "../shared/after-start.ts";

/**
 * Sends the dictated words to the service at once, since it adds up what the account does on all its
 * computers.
 */
export function syncUsage(): void {
  const sync = () => window.zpDash.syncUsageNow().catch(() => {});
  void afterStart().then(sync);
  window.zpBackend.onEvent(({ type }) => type === "dictation" && void sync());
}
