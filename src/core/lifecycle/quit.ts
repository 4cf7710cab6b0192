/** The only way out of the app: ask, stop the work, bring every chat to the disk, and end the backend last. */
import { type Clock, within } from "../../base/clock.ts";
import type { RunningCounts } from "../../base/domain.ts";
import { showNonblockingError } from "../../base/error-reports.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Log, ReportError } from "../../base/reporting.ts";
import type { AppWindow, DesktopApp, Dialogs, MessageOptions, Power } from "../../platform/desktop.ts";
import { confirmQuit } from "./quit-guard.ts";
import { runSteps, type Step } from "./steps.ts";

/** The backend is killed sooner; this is for one that even that doesn't end. */
const BACKEND_DEADLINE_MS = 4500;

const UNSAVED = "Chats could not be saved";

export interface QuitParts {
  app: Pick<DesktopApp, "exit" | "focus" | "onBeforeQuit" | "quit">;
  dialog: Pick<Dialogs, "message">;
  power: Pick<Power, "on">;
  clock: Clock;
  log: Log;
  reportError: ReportError;
  isQuietLaunch: boolean;
  mainWindow(): AppWindow | null;
  runningCounts(): RunningCounts;
  /** Run again when a quit is tried anew, so each must be harmless the second time. */
  steps(): Step[];
  /** Has no time limit: a slow disk is no reason to lose a word. */
  flushChats(): Promise<void>;
  stopBackend(): Promise<void>;
}

export interface Quit {
  /** For a shutdown, a signal or an update, where nobody is there to be asked. */
  quitWithoutAsking(): void;
  /** Quitting has been decided, for good. Nothing is started again from then on. */
  isQuitting(): boolean;
  /** The same, except while the app stays open for chats that could not be saved: their words must be within reach. */
  isClosing(): boolean;
}

export function setupQuitHandler(parts: QuitParts): Quit {
  const { app, log } = parts;
  let phase: "running" | "closing" | "unsaved" | "done" = "running";
  let mayAsk = true;
  let isAsking = false;
  const isClosing = () => phase === "closing" || phase === "done";

  parts.power.on("shutdown", () => {
    mayAsk = false;
  });

  app.onBeforeQuit((event) => {
    if (phase === "done") return;
    event.preventDefault();
    void (phase === "running" && mayAsk ? askThenClose() : close());
  });

  async function askThenClose(): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    try {
      if (await confirmQuit(parts.runningCounts(), askToQuit)) void close();
    } catch (error) {
      parts.reportError("quit: question", error);
    } finally {
      isAsking = false;
    }
  }

  function askToQuit(prompt: MessageOptions): Promise<number> {
    if (!parts.isQuietLaunch) {
      log("[present] quit question: activating");
      app.focus({ steal: true });
    }
    const window = parts.mainWindow();
    return parts.dialog.message(window?.isVisible() && !window.isMinimized() ? window : null, prompt);
  }

  async function close(): Promise<void> {
    if (isClosing()) return;
    const hasFailedBefore = phase === "unsaved";
    phase = "closing";
    log("[quit] stopping what runs");
    await runSteps("quit", parts.steps(), parts.reportError);

    try {
      await parts.flushChats();
    } catch (error) {
      phase = "unsaved";
      log(`[quit] chats could not be saved: ${messageOf(error)}`);
      const detail = `${messageOf(error)}\nKeep the app open and copy any unsaved replies before exiting.`;
      if (hasFailedBefore) void offerToLeaveUnsaved(detail);
      else showNonblockingError(parts.dialog, UNSAVED, detail);
      return;
    }
    log("[quit] chats are saved");
    await leave();
  }

  /** A disk that stays full must not keep the person in the app for ever. */
  async function offerToLeaveUnsaved(detail: string): Promise<void> {
    const box = { type: "error", message: UNSAVED, detail, defaultId: 0, cancelId: 0 } as const;
    const chosen = await parts.dialog
      .message(null, { ...box, buttons: ["OK", "Quit anyway"] })
      .catch(() => 0);
    if (chosen === 1 && !isClosing()) await leave();
  }

  async function leave(): Promise<void> {
    phase = "closing";
    const isStopped = parts.stopBackend().then(() => true);
    const isInTime = await within(parts.clock, BACKEND_DEADLINE_MS, isStopped, false);
    phase = "done";
    if (isInTime) app.quit();
    else app.exit(0);
  }

  return {
    quitWithoutAsking() {
      mayAsk = false;
      app.quit();
    },
    isQuitting: () => phase !== "running",
    isClosing,
  };
}
