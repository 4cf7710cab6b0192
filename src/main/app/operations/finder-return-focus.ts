/** After the user has closed the Finder window that showed a file, macOS leaves them in a Finder without windows. */

import type { AppWindow, Os } from "../../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { type RunProgram, runProgram } from "../../base/programs/run-program.ts";

const POLL_MS = 300;
const COME_FORWARD_MS = 3000;
const LONGEST_WATCH_MS = 120_000;
const READ_MS = 2000;
const SCRIPT = 'tell application "Finder" to return {frontmost, count of windows}';

type WatchedWindow = Pick<AppWindow, "isVisible" | "isMinimized" | "focus">;

export interface FinderReturnFocus {
  /** Brings this window to the front again when the Finder has no windows left. An earlier watch ends. */
  watch(window: WatchedWindow | null): void;
  stop(): void;
}

interface FinderParts {
  os: Os;
  clock: Clock;
  focusApp(): void;
  run?: RunProgram;
}

export function createFinderReturnFocus({
  os,
  clock,
  focusApp,
  run = runProgram,
}: FinderParts): FinderReturnFocus {
  let current: { cancel: CancelTimer } | null = null;

  function stop(): void {
    current?.cancel();
    current = null;
  }

  function watch(window: WatchedWindow): void {
    const startedAt = clock.now();
    const mine = { cancel: clock.after(POLL_MS, poll) };
    let wasSeen = false;
    current = mine;

    async function poll(): Promise<void> {
      const { stdout } = await run(
        { command: "/usr/bin/osascript", args: ["-e", SCRIPT] },
        { timeoutMs: READ_MS },
      );
      const [, frontmost, windows] = /^(true|false),\s*(\d+)$/.exec(stdout.trim()) ?? [];
      const age = clock.now() - startedAt;
      if (
        current !== mine ||
        !frontmost ||
        !window.isVisible() ||
        window.isMinimized() ||
        age > LONGEST_WATCH_MS
      )
        return;
      const isInFront = frontmost === "true";
      if (!isInFront && (wasSeen || age > COME_FORWARD_MS)) return;
      if (isInFront && wasSeen && windows === "0") {
        focusApp();
        return window.focus();
      }
      wasSeen ||= isInFront && windows !== "0";
      mine.cancel = clock.after(POLL_MS, poll);
    }
  }

  return {
    stop,
    watch(window) {
      stop();
      if (os === "darwin" && window) watch(window);
    },
  };
}
