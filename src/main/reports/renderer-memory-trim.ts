/** A full garbage collection of the dashboard pauses it, so it runs only while the user is away. */

import type { Page } from "../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";
import { attempt } from "../base/thrown.ts";

const CHECK_EVERY_MS = 60_000;
const HIDDEN_FOR_MS = 30_000;
const UNFOCUSED_FOR_MS = 300_000;
const SYSTEM_IDLE_SECONDS = 180;
const REPEAT_AFTER_MS = 1_800_000;

export interface MemoryTrimParts {
  clock: Clock;
  log: Log;
  dashboard(): Page | null;
  windowState(): { shown: boolean; focused: boolean } | null;
  /** May throw. */
  idleSeconds(): number;
}

interface Absence {
  hiddenSince: number | null;
  unfocusedSince: number | null;
  idleSeconds: number;
  /** When memory was last collected in the user's present absence. */
  trimmedAt: number | null;
}

export function startRendererMemoryTrim(parts: MemoryTrimParts): CancelTimer {
  const { clock, log } = parts;
  const absence: Absence = { hiddenSince: null, unfocusedSince: null, idleSeconds: 0, trimmedAt: null };
  let isCollecting = false;

  async function check(): Promise<void> {
    observe();
    const reason = trimReason(absence, clock.now());
    const page = parts.dashboard();
    if (isCollecting || !reason || !page || page.isDestroyed() || page.isCrashed()) return;
    absence.trimmedAt = clock.now();
    isCollecting = true;
    log(`[memory] main window cleanup ${await collect(page, reason)}`);
    isCollecting = false;
  }

  function observe(): void {
    absence.idleSeconds = attempt(() => parts.idleSeconds()) ?? 0;
    const window = parts.windowState();
    if (!window) return;
    absence.hiddenSince = window.shown ? null : (absence.hiddenSince ?? clock.now());
    absence.unfocusedSince = window.focused ? null : (absence.unfocusedSince ?? clock.now());
    if (window.shown && window.focused && absence.idleSeconds < SYSTEM_IDLE_SECONDS) absence.trimmedAt = null;
  }

  /** Returns how it went. */
  async function collect({ debugger: channel }: Page, reason: string): Promise<string> {
    if (channel.isAttached()) return `skipped (${reason}): debugger in use`;
    const startedAt = clock.now();
    try {
      await channel.attach("1.3");
      await channel.send("HeapProfiler.collectGarbage").finally(() => channel.detach());
      return `(${reason}): size unknown in ${clock.now() - startedAt} ms`;
    } catch (error) {
      return `failed (${reason}): ${messageOf(error)}`;
    }
  }

  return clock.every(CHECK_EVERY_MS, check);
}

function trimReason(absence: Absence, now: number): "hidden" | "unfocused" | "idle" | null {
  const lasted = (since: number | null, ms: number) => since !== null && now - since >= ms;
  if (absence.trimmedAt !== null && !lasted(absence.trimmedAt, REPEAT_AFTER_MS)) return null;
  if (lasted(absence.hiddenSince, HIDDEN_FOR_MS)) return "hidden";
  if (lasted(absence.unfocusedSince, UNFOCUSED_FOR_MS)) return "unfocused";
  return absence.idleSeconds >= SYSTEM_IDLE_SECONDS ? "idle" : null;
}
