/**
 * What happens to the keyboard's focus around a dictation. Every focus event would flood the log, and the one that
 * matters can come a moment before the dictation is known. So events are held, and only a dictation brings them into
 * the log: the last seconds before it, and then all until shortly after its end. No line holds a word of the user's.
 */

import type { BackendEvent } from "../../common/contract/records/backend.ts";
import type { AppWindow, Listen } from "../../platform/desktop.ts";
import type { Clock } from "../base/clock.ts";
import type { Host } from "../base/host.ts";
import type { Log } from "../base/reporting.ts";

const BEFORE_MS = 8000;
const AFTER_MS = 6000;
const MAX_HELD = 40;
/** A state that never returns to idle must not fill the log. */
const MAX_LIVE_LINES = 80;

export interface FocusTrace {
  note(event: string, detail?: string): void;
  dictationStarted(): void;
  dictationEnded(): void;
}

export function createFocusTrace({ clock, log }: { clock: Clock; log: Log }): FocusTrace {
  let held: { at: number; text: string }[] = [];
  let startedAt = 0;
  let isDictating = false;
  let liveUntil = Number.NEGATIVE_INFINITY;
  let linesLeft = MAX_LIVE_LINES;

  const isLive = () => isDictating || clock.now() < liveUntil;

  function write({ at, text }: { at: number; text: string }): void {
    const offset = Math.round(at - startedAt);
    if (linesLeft > 0) log(`[focus-trace] ${offset < 0 ? "" : "+"}${offset}ms ${text}`);
    else if (linesLeft === 0)
      log(`[focus-trace] budget of ${MAX_LIVE_LINES} lines reached, quiet until the next dictation`);
    linesLeft--;
  }

  return {
    note(event, detail = "") {
      const entry = { at: clock.now(), text: detail ? `${event} ${detail}` : event };
      if (isLive()) write(entry);
      else held = [...held, entry].slice(-MAX_HELD);
    },
    dictationStarted() {
      if (!isLive()) linesLeft = MAX_LIVE_LINES;
      startedAt = clock.now();
      isDictating = true;
      const before = held.filter(({ at }) => startedAt - at <= BEFORE_MS);
      held = [];
      before.forEach(write);
    },
    dictationEnded() {
      if (!isDictating) return;
      isDictating = false;
      // Logging goes on for a while, to see where the focus goes back to.
      liveUntil = clock.now() + AFTER_MS;
    },
  };
}

/** Writes a line only when its outcome differs from the last one of the same kind, since pages may ask all the time. */
export function createChangeLog(log: Log) {
  const last = new Map<string, string>();
  return (kind: string, outcome: string, line: string): void => {
    if (last.get(kind) === outcome) return;
    last.set(kind, outcome);
    log(line);
  };
}

function windowStateText(window: AppWindow | null): string {
  if (!window || window.isDestroyed()) return "none";
  return `visible=${+window.isVisible()} fs=${+window.isFullScreen()} focused=${+window.isFocused()} min=${+window.isMinimized()}`;
}

/** Notes whatever tells where the keyboard is, and the dictation that makes it worth knowing. */
export function traceFocus(
  { desktop: { app, windows }, mainWindow }: Pick<Host, "desktop" | "mainWindow">,
  trace: FocusTrace,
  onEvent: Listen<[event: BackendEvent]>,
): void {
  const note = (event: string) => () =>
    trace.note(event, `main(${windowStateText(mainWindow.window())}) appActive=${+app.isActive()}`);
  const watched = new WeakSet<AppWindow>();
  let state = "idle";

  app.onActivate(note("app:activate"));
  app.onDidBecomeActive(note("app:did-become-active"));
  app.onDidResignActive(note("app:did-resign-active"));
  windows.onFocus((window) => {
    note(window === mainWindow.window() ? "main:focus" : "window-focus")();
    if (window !== mainWindow.window() || watched.has(window)) return;
    watched.add(window);
    window.onShow(note("main:show"));
    window.onHide(note("main:hide"));
    window.onMinimize(note("main:minimize"));
    window.onRestore(note("main:restore"));
    window.onFullScreenChange((on) => note(`main:${on ? "enter" : "leave"}-full-screen`)());
  });
  windows.onBlur((window) => note(window === mainWindow.window() ? "main:blur" : "window-blur")());

  onEvent((event) => {
    const isOver = event.type === "backend_offline" || event.type === "backend_recovering";
    const next = event.type === "state" ? event.state : isOver ? "idle" : state;
    if (next === state) return;
    if (state === "idle") trace.dictationStarted();
    note(`state ${state}->${next}`)();
    if (next === "idle") trace.dictationEnded();
    state = next;
  });
}
