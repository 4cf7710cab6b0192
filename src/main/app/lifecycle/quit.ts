/** The only way out of the app: ask, stop the work, bring every chat to the disk, and end the backend last. */

import type { AppWindow, MessageOptions } from "../../../platform/desktop.ts";
import type { CancelTimer } from "../../base/clock.ts";
import type { Domains, QuitPhase } from "../../base/domain.ts";
import { showNonblockingError } from "../../base/error-reports.ts";
import type { Quit, Services } from "../../base/host.ts";
import { messageOf } from "../../base/page-registry.ts";
import { runQuitPhase } from "./phases.ts";
import { confirmQuit, currentRunningCounts } from "./quit-guard.ts";

const UNSAVED = "Chats could not be saved";

export interface QuitParts {
  domains(): Domains;
  mainWindow(): AppWindow | null;
  /** Writes a line in the terminal. A user who has pressed Ctrl+C there may have no window at all. */
  tell(line: string): void;
}

export function setupQuitHandler(services: Services, parts: QuitParts): Quit {
  const { log, errors } = services;
  const { app, dialog, power } = services.desktop;
  const timers: CancelTimer[] = [];
  let state: "running" | "closing" | "unsaved" | "done" = "running";
  let mayAsk = true;
  let isAsking = false;
  /** The window that the question lies on. Null while it has one of its own. */
  let holder: AppWindow | null = null;
  let hasFailedBefore = false;
  const isClosing = () => state === "closing" || state === "done";
  const runPhase = (phase: QuitPhase) => runQuitPhase(services, parts.domains(), phase);

  power.on("shutdown", quitWithoutAsking);

  app.onBeforeQuit((event) => {
    if (state === "done") return;
    event.preventDefault();
    const looked = runPhase("requested");
    void (state === "running" && mayAsk ? askThenClose(looked) : close());
  });

  async function askThenClose(looked: Promise<unknown>): Promise<void> {
    // The window with the question may have been minimised since.
    if (isAsking) return comeForward();
    isAsking = true;
    try {
      await looked;
      if (await confirmQuit(currentRunningCounts(parts.domains()), askToQuit)) void close();
    } catch (error) {
      errors.reportError("quit: question", error);
    } finally {
      isAsking = false;
    }
  }

  function askToQuit(prompt: MessageOptions): Promise<number> {
    const window = parts.mainWindow();
    holder = window?.isVisible() && !window.isMinimized() ? window : null;
    comeForward();
    return dialog.message(holder, prompt);
  }

  function comeForward(): void {
    if (services.isQuietLaunch) return;
    log("[present] quit question: activating");
    holder?.restore();
    holder?.focus();
    app.focus({ steal: true });
  }

  async function close({ evenUnsaved = false } = {}): Promise<void> {
    if (isClosing()) return;
    const hasStopped = state === "unsaved";
    state = "closing";
    if (!evenUnsaved && !hasStopped) {
      // An app that stays open must still work, so nothing is stopped before the disk has taken the chats.
      const { failures } = await runPhase("save");
      if (failures.length > 0) return stayOpen("running", failures[0]);
    }
    log("[quit] stopping what runs");
    await runPhase("stopIntake");
    await runPhase("stopWork");
    for (const cancel of timers.splice(0)) cancel();
    await runPhase("release");
    await runPhase("report");

    const { failures } = await runPhase("save");
    if (failures.length > 0 && !evenUnsaved) return stayOpen("unsaved", failures[0]);
    if (failures.length === 0) log("[quit] chats are saved");
    await leave();
  }

  function stayOpen(as: "running" | "unsaved", error: unknown): void {
    state = as;
    mayAsk = true;
    log(`[quit] chats could not be saved: ${messageOf(error)}`);
    parts.tell(`${UNSAVED}, so Tamsel stays open. ${messageOf(error)}`);
    const detail = `${messageOf(error)}\nKeep the app open and copy any unsaved replies before exiting.`;
    if (hasFailedBefore) void offerToLeaveUnsaved(detail);
    else showNonblockingError(dialog, UNSAVED, detail);
    hasFailedBefore = true;
  }

  /** A disk that stays full must not keep the user in the app for ever. */
  async function offerToLeaveUnsaved(detail: string): Promise<void> {
    const box = { type: "error", message: UNSAVED, detail, defaultId: 0, cancelId: 0 } as const;
    const chosen = await dialog.message(null, { ...box, buttons: ["OK", "Quit anyway"] }).catch(() => 0);
    if (chosen === 1) await close({ evenUnsaved: true });
  }

  async function leave(): Promise<void> {
    state = "closing";
    const { isInTime } = await runPhase("exit");
    state = "done";
    if (isInTime) app.quit();
    else app.exit(0);
  }

  function quitWithoutAsking(): void {
    mayAsk = false;
    app.quit();
  }

  return {
    quitWithoutAsking,
    isQuitting: () => state !== "running",
    isClosing,
    cancelOnQuit: (timer) => void timers.push(timer),
  };
}
