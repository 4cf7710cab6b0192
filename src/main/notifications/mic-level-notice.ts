/** Tells that the backend has changed the microphone's level, or has stopped doing so. */

import type { BackendEvent } from "../../common/contract/records/backend.ts";
import type { Backend } from "../backend/index.ts";
import type { Host } from "../base/host.ts";

const UNDO_MS = 5000;

type MicLevelEvent = Extract<BackendEvent, { type: "mic_level_adjusted" | "mic_level_paused" }>;

/** Silent, because it comes right after a dictation. */
export function showMicLevelNotice(
  { desktop, env, log }: Pick<Host, "desktop" | "env" | "log">,
  backend: Pick<Backend, "backendRequest">,
  event: MicLevelEvent,
): void {
  const { notifications } = desktop;
  if (!notifications.isSupported()) return;
  if (event.type === "mic_level_paused") {
    log("[mic-level] paused reason=none");
    notifications.show({ title: "Microphone level left alone", body: event.detail, silent: true }, () => {});
    return;
  }

  log(`[mic-level] adjusted from ${event.from} to ${event.to} reason=${event.reason || "none"}`);
  if (env.ZP_MIC_LEVEL_NOTICE !== "1") return;
  async function undo(): Promise<void> {
    const { status } = await backend.backendRequest("POST", "/api/mic-level/undo", null, UNDO_MS);
    log(`[mic-level] undo status=${status}`);
  }
  const button = { label: "Undo", click: undo };
  notifications.show(
    { title: "Microphone level adjusted", body: whatChanged(event), silent: true, button },
    () => {},
  );
}

function whatChanged({ reason, from, to }: Extract<MicLevelEvent, { reason: string }>): string {
  if (reason === "restored") return `A call had turned it down to ${from}. Tamsel put it back to ${to}.`;
  if (reason === "quiet")
    return `Your microphone was too quiet for clear dictation, so Tamsel raised it from ${from} to ${to}.`;
  return `Your microphone was loud enough to distort, so Tamsel lowered it from ${from} to ${to}.`;
}
