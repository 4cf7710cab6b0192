import { afterStart } from "../shared/after-start.ts";

/** The service adds up what the account did on all its computers, so a dictation's words go there at once. */
export function syncUsage(): void {
  const sync = () => window.zpDash.syncUsageNow().catch(() => {});
  void afterStart().then(sync);
  window.zpBackend.onEvent(({ type }) => type === "dictation" && void sync());
}
