/** Follows the speech backend for as long as the page lives. */
import type { DictationState } from "../../contract/records/backend.ts";
import { dictationStats } from "../shared/dictation-stats.ts";

type LiveStatus = "offline" | "starting" | DictationState;

const BOOT_RETRY_MS = 1200;
const POLL_MS = 30_000;
const HEALTH_TIMEOUT_MS = 2000;

/**
 * The body has the class "loading" until the first statistics are there, so that no screen shows a zero which isn't
 * real, and the backend's state as `data-status`.
 */
export function watchBackend(): void {
  const { body } = document;
  body.classList.add("loading");
  setStatus("starting");
  window.zpBackend.onEvent((event) => {
    if (event.type === "backend_offline") setStatus("offline");
    if (event.type === "backend_starting" || event.type === "backend_recovering") setStatus("starting");
    if (event.type === "backend_ready") setStatus("idle");
    if (event.type === "state") setStatus(event.state);
    if (event.type === "backend_ready" || event.type === "dictation") void dictationStats.refresh();
    if (event.type === "dictation") window.zpDash.syncUsageNow().catch(() => {});
  });
  void probeHealth();
  void awaitStatistics();
  setInterval(() => Promise.all([probeHealth(), dictationStats.refresh()]), POLL_MS);
}

export function setStatus(status: LiveStatus): void {
  document.body.dataset.status = status;
}

/** A healthy answer says nothing about a dictation that is under way. */
async function probeHealth(): Promise<void> {
  const answer = await window.zpBackend.request("GET", "/api/health", undefined, HEALTH_TIMEOUT_MS);
  const { status } = document.body.dataset;
  if (answer.status !== 200) setStatus("offline");
  else if (status === "offline" || status === "starting") setStatus("idle");
}

/** The backend may still be starting when the window opens. */
async function awaitStatistics(): Promise<void> {
  await dictationStats.refresh();
  if (dictationStats.isLoaded) document.body.classList.remove("loading");
  else setTimeout(awaitStatistics, BOOT_RETRY_MS);
}
