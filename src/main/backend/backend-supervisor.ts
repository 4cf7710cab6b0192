/** Joins the backend's process, status, events and health watch, and tells each fresh backend what it must know. */

import type { BackendEvent } from "../../common/contract/records/backend.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Analytics } from "../base/analytics.ts";
import { type Clock, within } from "../base/clock.ts";
import type { ErrorReports } from "../base/error-reports.ts";
import type { Log } from "../base/reporting.ts";
import { type BackendEvents, createBackendEvents } from "./backend-events.ts";
import type { BackendLaunch } from "./backend-launch.ts";
import { type BackendNoticeParts, createBackendNotices } from "./backend-notices.ts";
import { type BackendProcess, createBackendProcess } from "./backend-process.ts";
import { type BackendStatus, createBackendStatus } from "./backend-status.ts";
import { type BackendWatch, createBackendWatch } from "./backend-watch.ts";
import type { DictationGate } from "./dictation-gate.ts";

export interface SupervisorParts extends BackendNoticeParts {
  clock: Clock;
  log: Log;
  errors: ErrorReports;
  analytics: Analytics;
  launch(): BackendLaunch;
  isPackaged: boolean;
  /** The signed-in account's database. */
  dbPath(): string;
  dictationGate(): Promise<DictationGate>;
  isOnboarded(): boolean;
  /** Never true before onboarding has ended. */
  dictationChosen(): boolean;
  dictationKeycode(): number;
  offersMeetings(): boolean;
  tellPages(event: BackendEvent): void;
  isQuitting(): boolean;
  mayRun(): boolean;
}

export interface BackendSupervisor
  extends BackendProcess,
    BackendWatch,
    Pick<BackendEvents, "activity" | "onEvent"> {
  readonly status: Pick<BackendStatus, "current" | "snapshot" | "onChange">;
  /** Heard whenever the backend is told whether it may listen. Mostly nothing is new: each health check ends with it. */
  readonly onSignInChecked: Listen<[isSignedIn: boolean]>;
  /** Tells the backend whether it may listen, and sees to it that its key listener lives. */
  reapplyBackendGates(): Promise<void>;
  /** After a sign-in or a sign-out: each account has its own database. */
  restartBackendForAccountChange(): void;
  /** Waits for the backend, since only a running one knows its permissions. False when it took too long. */
  waitForBackendPermissionCheck(timeoutMs?: number): Promise<boolean>;
}

export function createBackendSupervisor(parts: SupervisorParts): BackendSupervisor {
  const { clock, log, errors, analytics, launch, isQuitting, mayRun, offersMeetings, tellPages } = parts;
  const notices = createBackendNotices(parts);
  const events = createBackendEvents({ errors, notices, offersMeetings, tellPages });
  const status = createBackendStatus({ analytics, errors, broadcast: events.broadcastBackendEvent });
  const process = createBackendProcess({
    clock,
    log,
    errors,
    status,
    events,
    notices,
    launch,
    isPackaged: parts.isPackaged,
    isQuitting,
    mayRun,
  });
  const watch = createBackendWatch({
    clock,
    errors,
    process,
    status,
    events,
    reapplyGates: reapplyBackendGates,
    mayUseMicrophone: parts.dictationChosen,
    isQuitting,
  });

  const signInChecked = new Signal<[boolean]>();

  // A fresh backend is paused and remembers nothing.
  status.onChange((now) => {
    if (now !== "ready") return;
    if (parts.dictationChosen()) void process.resumeModelDownload();
    void reapplyAuthGate();
    if (parts.isOnboarded()) void startBackendHotkey();
  });

  async function reapplyBackendGates(): Promise<void> {
    await reapplyAuthGate();
    await ensureBackendHotkey();
  }

  async function reapplyAuthGate(): Promise<void> {
    const { allowed, reason } = await parts.dictationGate();
    await setBackendActive(allowed, reason);
  }

  function setBackendActive(...[active, reason]: Parameters<BackendProcess["setBackendActive"]>) {
    signInChecked.emit(reason !== "signed_out");
    return process.setBackendActive(active, reason);
  }

  async function startBackendHotkey(): Promise<void> {
    // The key may have been changed while the backend was loading.
    await process.setDictationKey(parts.dictationKeycode());
    await ensureBackendHotkey();
  }

  async function ensureBackendHotkey(): Promise<void> {
    if (parts.dictationChosen()) await process.startKeyListener();
  }

  return {
    ...process,
    ...watch,
    setBackendActive,
    onSignInChecked: signInChecked.listen,
    status,
    activity: events.activity,
    onEvent: events.onEvent,
    reapplyBackendGates,

    restartBackendForAccountChange() {
      const child = process.child();
      if (!child) process.ensureBackend();
      else if (child.launch.env.ZP_DB_PATH !== parts.dbPath())
        process.restartBackend("Applying account changes...");
    },

    async waitForBackendPermissionCheck(timeoutMs = 8000) {
      if (status.current() === "ready" || parts.isQuitting()) return status.current() === "ready";
      const { promise, resolve } = Promise.withResolvers<boolean>();
      const stopListening = status.onChange((now) => now === "ready" && resolve(true));
      return within(parts.clock, timeoutMs, promise, false).finally(stopListening);
    },
  };
}
