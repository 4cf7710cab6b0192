/** Brings back a backend that has stopped answering, and never restarts one that is healthy or only slow. */

import type { BackendResult } from "../../common/contract/records/backend.ts";
import type { Power } from "../../platform/desktop.ts";
import { type CancelTimer, type Clock, isRecent, sleep } from "../base/clock.ts";
import type { ErrorReports } from "../base/error-reports.ts";
import { attempt } from "../base/thrown.ts";
import type { BackendEvents } from "./backend-events.ts";
import {
  BACKEND_HEARTBEAT_STALE_MS,
  classifyHealthFailure,
  type HealthFacts,
  requestedRestartReason,
} from "./backend-health.ts";
import type { BackendProcess } from "./backend-process.ts";
import { type BackendStatus, RESTARTING } from "./backend-status.ts";

const BACKEND_HEARTBEAT_CHECK_MS = 5000;
const BACKEND_HEARTBEAT_CONFIRM_MS = 2000;
const BACKEND_WATCHDOG_MS = 60_000;
/** Longer than any one recovery takes, so two never overlap. */
const RECOVERY_DEBOUNCE_MS = 8000;
const IDLE_RECOVERY_MIN_MS = 15 * 60_000;
const IDLE_AUDIO_REFRESH_MS = 5 * 60_000;

export interface BackendWatchParts {
  clock: Clock;
  errors: Pick<ErrorReports, "breadcrumb" | "reportError">;
  process: BackendProcess;
  status: BackendStatus;
  events: Pick<BackendEvents, "activity">;
  /** Tells a healthy backend again whether it may listen. */
  reapplyGates(): Promise<void>;
  /** False when the user has declined dictation. Then the microphone is never opened again here. */
  mayUseMicrophone(): boolean;
  isQuitting(): boolean;
}

type WatchedPower = Pick<Power, "on" | "idleSeconds">;

export interface BackendWatch {
  /** Arms the heartbeat check and the watchdog. */
  startWatch(): CancelTimer;
  /** After sleep a healthy backend only needs its microphone opened again. */
  registerPowerRecovery(power: WatchedPower): void;
}

export function createBackendWatch(parts: BackendWatchParts): BackendWatch {
  const { clock, process, status, isQuitting } = parts;
  const { breadcrumb, reportError } = parts.errors;
  let lastRecoveryAt = Number.NEGATIVE_INFINITY;
  let hasOpenedMicrophone = false;
  let lastIdleAudioRefreshAt = Number.NEGATIVE_INFINITY;
  let lastIdleBeganAt: number | null = null;
  let power: WatchedPower | undefined;

  /** Sends nothing, so a backend that is busy is not disturbed. */
  function monitorBackendHeartbeat(): void {
    const age = healthFacts().heartbeatAgeMs ?? 0;
    if (status.current() === "ready" && age > BACKEND_HEARTBEAT_STALE_MS) {
      void recoverBackend("backend heartbeat stopped");
    }
  }

  async function monitorBackendHealth(): Promise<void> {
    if ((await process.probeBackendHealth()).up) await acceptAsHealthy(takeIdleRefresh());
    // While the backend is still starting, the readiness poll watches it.
    else if (status.current() !== "starting") await recoverBackend("watchdog health check");
  }

  /** A microphone stream that nobody uses for long may go dead, so it is opened again now and then. */
  function takeIdleRefresh(): "background" | undefined {
    if (idleMs() < IDLE_RECOVERY_MIN_MS) lastIdleAudioRefreshAt = Number.NEGATIVE_INFINITY;
    else if (clock.now() - lastIdleAudioRefreshAt >= IDLE_AUDIO_REFRESH_MS) {
      lastIdleAudioRefreshAt = clock.now();
      return "background";
    }
    return undefined;
  }

  const idleMs = () => (attempt(() => power?.idleSeconds()) ?? 0) * 1000;

  async function recoverBackend(reason: string, refreshAudio?: "user" | "background"): Promise<void> {
    if (isQuitting()) return;
    if (isRecent(clock, lastRecoveryAt, RECOVERY_DEBOUNCE_MS)) {
      // After a sleep, the heartbeat check may come here before the wake does. It leaves the microphone as it
      // is, so the wake has to open it.
      if (!refreshAudio || hasOpenedMicrophone || status.current() !== "ready") return;
      hasOpenedMicrophone = true;
      return openMicrophone(refreshAudio);
    }
    lastRecoveryAt = clock.now();
    hasOpenedMicrophone = refreshAudio !== undefined;

    const { up, result } = await process.probeBackendHealth();
    if (up) return acceptAsHealthy(refreshAudio);

    const details = noteFailure("backend_health_failed", reason, result);
    const runtimeReason = requestedRestartReason(result);
    if (runtimeReason !== null) {
      status.showRecovering(reason);
      reportError(
        "backend-runtime-health",
        new Error(`Backend runtime is unhealthy: ${runtimeReason}`),
        details,
      );
      restart("Restarting a stuck dictation worker...", `${reason}: ${runtimeReason}`);
    } else if (details.decision === "process_dead") startWhenMissing(reason);
    else if (details.decision === "heartbeat_stale") await confirmStall(reason, details.requestError);
  }

  async function confirmStall(reason: string, firstRequestError: string): Promise<void> {
    const suspect = process.child();
    status.showRecovering(reason);
    await sleep(clock, BACKEND_HEARTBEAT_CONFIRM_MS);
    // A new child that is still starting has no heartbeat either. It must not be taken for the stalled one.
    const isOver = () => isQuitting() || process.child() !== suspect;
    if (isOver()) return;

    const { up, result } = await process.probeBackendHealth();
    if (isOver()) return;
    if (up) return acceptAsHealthy();

    const details = noteFailure("backend_health_confirmed", reason, result);
    if (details.decision === "heartbeat_stale") {
      const confirmation = { firstRequestError, confirmationDelayMs: BACKEND_HEARTBEAT_CONFIRM_MS };
      const error = new Error(`Backend stopped responding during ${reason}`);
      reportError("backend-health", error, { ...details, ...confirmation });
      restart(RESTARTING, `${reason}: heartbeat and health checks failed`);
    } else if (details.decision !== "process_dead") status.set("ready");
  }

  async function acceptAsHealthy(refreshAudio?: "user" | "background"): Promise<void> {
    if (isQuitting()) return;
    status.set("ready");
    if (refreshAudio) await openMicrophone(refreshAudio);
    await parts.reapplyGates();
  }

  async function openMicrophone(reason: "user" | "background"): Promise<void> {
    if (parts.mayUseMicrophone()) await process.refreshAudio(reason);
  }

  function restart(message: string, reason: string): void {
    status.set("starting");
    process.restartBackend(message, reason);
  }

  /** While the status is "starting", a respawn is on its way already. */
  function startWhenMissing(reason: string): void {
    if (process.child() || status.current() === "starting") return;
    status.showRecovering(reason);
    process.ensureBackend();
  }

  function noteFailure(event: string, reason: string, { error = "" }: BackendResult) {
    const facts = healthFacts();
    const details = {
      reason,
      backendStatus: status.current(),
      ...facts,
      requestError: error.slice(0, 160),
      decision: classifyHealthFailure(facts),
    };
    breadcrumb(event, details);
    return details;
  }

  function healthFacts(): HealthFacts {
    const child = process.child();
    const lastHeartbeatAt = child?.lastHeartbeatAt ?? null;
    return {
      processAlive: child?.isAlive() ?? false,
      dictationState: parts.events.activity().dictationState,
      heartbeatAgeMs: lastHeartbeatAt === null ? null : Math.max(0, clock.now() - lastHeartbeatAt),
    };
  }

  return {
    startWatch() {
      const cancelHeartbeatCheck = clock.every(BACKEND_HEARTBEAT_CHECK_MS, monitorBackendHeartbeat);
      const cancelWatchdog = clock.every(BACKEND_WATCHDOG_MS, monitorBackendHealth);
      return () => {
        cancelHeartbeatCheck();
        cancelWatchdog();
      };
    },
    registerPowerRecovery(given) {
      power = given;
      for (const event of ["suspend", "lock-screen", "user-did-resign-active"] as const) {
        power.on(event, () => {
          lastIdleBeganAt = clock.now();
        });
      }
      power.on("resume", () => void recoverBackend("system resume", "background"));
      power.on("unlock-screen", () => void recoverBackend("screen unlock", "user"));
      power.on("user-did-become-active", () => {
        const minutes = Math.round((clock.now() - (lastIdleBeganAt ?? clock.now())) / 60_000);
        lastIdleBeganAt = null;
        void recoverBackend(`user active after ${minutes}m idle`, "user");
      });
    },
  };
}
