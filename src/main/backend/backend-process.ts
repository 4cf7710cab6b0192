/** Keeps one backend child running: starts it, waits until it is healthy, and handles each of its exits. */
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { ErrorReports } from "../base/error-reports.ts";
import type { Log } from "../base/reporting.ts";
import { type BackendCalls, createBackendCalls } from "./backend-calls.ts";
import { type BackendChild, type BackendEnd, type BackendExit, startBackendChild } from "./backend-child.ts";
import type { BackendEvents } from "./backend-events.ts";
import { BACKEND_HEARTBEAT_STALE_MS } from "./backend-health.ts";
import type { BackendLaunch } from "./backend-launch.ts";
import type { BackendNotices, OutageKind } from "./backend-notices.ts";
import { HEALTH_TIMEOUT_S, pollHealth } from "./backend-readiness.ts";
import { AUDIO_RECOVERY_MAX_ATTEMPTS, createRespawnLadders } from "./backend-respawn.ts";
import { type BackendRequester, unreachableAnswer } from "./backend-rpc.ts";
import type { BackendStatus } from "./backend-status.ts";

const BACKEND_AUDIO_RECOVERY_EXIT_CODE = 2;
const PLANNED_RESTART_DELAY_MS = 300;
/** A report carries the log's tail, which should hold the child's last output. */
const EXIT_REPORT_DELAY_MS = 50;

export interface BackendProcessParts {
  clock: Clock;
  log: Log;
  errors: Pick<ErrorReports, "breadcrumb" | "reportError">;
  status: BackendStatus;
  events: Omit<BackendEvents, "onEvent">;
  notices: BackendNotices;
  /** Asked at every start, since the account and the settings may have changed. */
  launch(): BackendLaunch;
  isPackaged: boolean;
  isQuitting(): boolean;
  /** False on a system without the program, and while an account is being deleted. */
  mayRun(): boolean;
}

export interface BackendProcess extends BackendCalls {
  backendRequest: BackendRequester;
  /** Starts a child when there is none. */
  ensureBackend(): void;
  /** Ends the child by plan, and the next follows at once. `message` is what the pages show meanwhile. */
  restartBackend(message?: string, reason?: string): void;
  /** Ends the child and resolves when it is gone. Another follows, unless the app quits or it may not run. */
  stopBackend(): Promise<void>;
  /** Null between a child's end and the next start. */
  child(): RunningChild | null;
}

export interface RunningChild extends Pick<BackendChild, "pid" | "isAlive"> {
  readonly launch: BackendLaunch;
  /** Null until the first. */
  lastHeartbeatAt: number | null;
}

interface PlannedRestart {
  message: string;
  reason: string;
}

export function createBackendProcess(parts: BackendProcessParts): BackendProcess {
  const { clock, log, status, events, notices } = parts;
  const { breadcrumb, reportError } = parts.errors;
  const ladders = createRespawnLadders();
  let child: (BackendChild & RunningChild & { plannedRestart?: PlannedRestart }) | null = null;
  let cancelRespawn: CancelTimer | undefined;
  let cancelPoll: CancelTimer | undefined;

  const backendRequest: BackendRequester = async (...call) =>
    child?.client.request(...call) ?? unreachableAnswer("no backend");
  const calls = createBackendCalls(backendRequest);

  // Not done by the poll: the watchdog may find a slow child healthy after the poll has given up.
  status.onChange((now) => {
    if (now === "error") events.forgetActivity();
    if (now !== "ready") return;
    cancelPoll?.();
    ladders.forgetCrashes();
    notices.outageEnded();
  });

  function ensureBackend(): void {
    if (child || parts.isQuitting() || !parts.mayRun()) return;
    cancelRespawn?.();
    status.set("starting");
    let launch: BackendLaunch | undefined;
    try {
      launch = parts.launch();
      spawnBackend(launch);
    } catch (error) {
      reportError("backend-spawn", error, { command: launch?.command, packaged: parts.isPackaged }, "fatal");
      status.set("error");
    }
  }

  function spawnBackend(launch: BackendLaunch): void {
    const started = startBackendChild(launch, { clock, log });
    child = { ...started, launch, lastHeartbeatAt: null };
    if (started.pid) log(`[tamsel] backend spawned (pid=${started.pid})`);
    // Lines left in the pipe of a child that has ended must not be taken for the next child's.
    const subscriptions = [
      started.client.onHeartbeat(noteHeartbeat),
      started.client.onEvent(events.broadcastBackendEvent),
    ];
    void started.ended.then((end) => {
      for (const unsubscribe of subscriptions) unsubscribe();
      handleEnd(end);
    });
    cancelPoll = pollHealth(clock, async () => (await calls.probeBackendHealth()).up, settleReadiness);
  }

  function noteHeartbeat(): void {
    if (!child) return;
    const previousAgeMs = child.lastHeartbeatAt === null ? null : clock.now() - child.lastHeartbeatAt;
    child.lastHeartbeatAt = clock.now();
    if (previousAgeMs !== null && previousAgeMs <= BACKEND_HEARTBEAT_STALE_MS) return;
    breadcrumb("backend_heartbeat", {
      state: previousAgeMs === null ? "started" : "restored",
      previousAgeMs,
    });
  }

  /** A child that is not healthy yet is left running: it may only be slow. */
  function settleReadiness(isUp: boolean): void {
    if (parts.isQuitting()) return;
    if (!isUp) {
      const error = new Error(`Backend not healthy after ${HEALTH_TIMEOUT_S}s`);
      reportError("backend-health", error, {
        timeoutSeconds: HEALTH_TIMEOUT_S,
        respawnAttempts: ladders.crashCount(),
      });
    }
    status.set(isUp ? "ready" : "error");
  }

  function handleEnd(end: BackendEnd): void {
    const { pid, plannedRestart } = child ?? {};
    const { dictationState, meetingRecordingId } = events.activity();
    child = null;
    cancelPoll?.();
    events.forgetActivity();
    // Users in a call look at the call, and would notice only afterwards that its recording has ended.
    if (meetingRecordingId !== null && !parts.isQuitting()) notices.notifyRecordingInterrupted();

    if ("failure" in end) {
      reportError("backend-process", end.failure, { packaged: parts.isPackaged }, "fatal");
      status.set("error");
      return;
    }

    const isAudioExit = end.code === BACKEND_AUDIO_RECOVERY_EXIT_CODE;
    const unplanned = isAudioExit ? "audio recovery requested" : "unexpected exit";
    const reason = JSON.stringify(
      parts.isQuitting() ? "app shutdown" : (plannedRestart?.reason ?? unplanned),
    );
    log(
      `[tamsel] backend exit (pid=${pid} ${howItEnded(end)} uptimeMs=${end.uptimeMs} state=${dictationState} reason=${reason})`,
    );

    if (parts.isQuitting()) return;
    if (!parts.mayRun()) status.set("starting");
    else if (plannedRestart) handlePlannedExit(plannedRestart);
    else if (isAudioExit) handleAudioExit(end);
    else handleCrash(end);
  }

  function handlePlannedExit({ message }: PlannedRestart): void {
    status.showRecovering("planned backend restart", message);
    ladders.forgetCrashes();
    respawnIn(PLANNED_RESTART_DELAY_MS);
  }

  function handleAudioExit({ uptimeMs }: BackendExit): void {
    status.showRecovering("backend process exited", "Restarting the microphone...");
    const { attempt, waitMs, isCooldown } = ladders.afterAudioExit(uptimeMs);
    if (!isCooldown) {
      log(
        `[tamsel] backend requested controlled audio recovery; respawning (attempt ${attempt}/${AUDIO_RECOVERY_MAX_ATTEMPTS})`,
      );
      respawnIn(waitMs);
      return;
    }
    log(`[tamsel] audio recovery kept failing - pausing respawns for ${waitMs / 1000}s`);
    if (attempt === AUDIO_RECOVERY_MAX_ATTEMPTS + 1) {
      const error = new Error("Backend audio recovery exceeded its restart limit");
      reportError("backend-crash-loop", error, { attempts: attempt, cooldownMs: waitMs }, "fatal");
    }
    coolDown("audio", waitMs);
  }

  function handleCrash(exit: BackendExit): void {
    status.showRecovering("backend process exited");
    const { attempt, waitMs, isCooldown } = ladders.afterCrash();
    log(`[tamsel] backend exited unexpectedly (${howItEnded(exit)})`);
    clock.after(EXIT_REPORT_DELAY_MS, () => {
      const details = { exitCode: exit.code, signal: exit.signal, respawnAttempt: attempt };
      reportError(
        "backend-exit",
        new Error(`Backend exited unexpectedly (${howItEnded(exit)})`),
        details,
        "fatal",
      );
    });
    if (!isCooldown) {
      respawnIn(waitMs);
      return;
    }
    const error = new Error("Backend exceeded its automatic restart limit");
    reportError("backend-crash-loop", error, { attempts: attempt, cooldownMs: waitMs }, "fatal");
    coolDown("crash", waitMs);
  }

  function respawnIn(waitMs: number): void {
    status.set("starting");
    cancelRespawn = clock.after(waitMs, ensureBackend);
  }

  function coolDown(kind: OutageKind, waitMs: number): void {
    status.set("error");
    cancelRespawn = clock.after(waitMs, () => {
      ladders.forgetCrashes();
      ensureBackend();
    });
    notices.notifyBackendDown(kind);
  }

  function restartBackend(message = "Applying changes...", why = message): void {
    if (!child || child.plannedRestart || parts.isQuitting()) return;
    const { pid } = child;
    const reason = why.replace(/[\r\n]/g, " ").slice(0, 240);
    const quoted = JSON.stringify(reason);
    log(
      `[tamsel] backend restart requested (pid=${pid} state=${events.activity().dictationState} reason=${quoted})`,
    );
    const logKill = () => log(`[tamsel] backend restart escalating to SIGKILL (pid=${pid} reason=${quoted})`);
    if (child.terminate(logKill)) child.plannedRestart = { message, reason };
    else log(`[tamsel] backend restart signal failed (pid=${pid} reason=${quoted})`);
  }

  async function stopBackend(): Promise<void> {
    cancelRespawn?.();
    cancelPoll?.();
    const stopping = child;
    const logKill = () => log(`[tamsel] backend did not stop and is killed (pid=${stopping?.pid})`);
    if (stopping?.terminate(logKill)) await stopping.ended;
  }

  return { ...calls, backendRequest, ensureBackend, restartBackend, stopBackend, child: () => child };
}

function howItEnded({ code, signal }: BackendExit): string {
  return `code=${code} signal=${signal}`;
}
