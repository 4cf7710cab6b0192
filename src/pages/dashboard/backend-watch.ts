/** Keeps the dictation figures current for as long as the page lives. */
import { dictationStats } from "../shared/dictation/dictation-stats.ts";

const BOOT_RETRY_MS = 1200;
const POLL_MS = 30_000;

export function watchBackend(): void {
  window.zpBackend.onEvent((event) => {
    if (event.type === "backend_ready" || event.type === "dictation") void dictationStats.refresh();
  });
  void awaitStatistics();
  setInterval(dictationStats.refresh, POLL_MS);
}

/** Tries again until there are figures, since the backend may still be starting when the window opens. */
async function awaitStatistics(): Promise<void> {
  await dictationStats.refresh();
  if (!dictationStats.isLoaded) setTimeout(awaitStatistics, BOOT_RETRY_MS);
}
