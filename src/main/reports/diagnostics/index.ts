/**
 * Evidence for faults that leave no error: a click that reaches no window, a window that a box blocks, a page or the
 * main process that hangs. It holds counts, states and places, never a text, a key or an address.
 */

import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import type { AppWindow, Desktop, Page } from "../../../platform/desktop.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { attempt } from "../../base/thrown.ts";
import { openDiagnosticLog } from "./diagnostic-log.ts";
import { PAGE_PROBE } from "./page-probe.ts";

const TICK_MS = 5000;
const LATE_MS = 2000;
const HEARTBEAT_MS = 30_000;
const STALLED_MS = 10_000;

export interface DiagnosticsParts {
  desktop: Pick<Desktop, "app" | "windows" | "power" | "dialog">;
  clock: Clock;
  logDir: string;
  /** What the backend program is doing, and which pane is shown. */
  surroundings(): Fields;
}

interface Watched {
  page: Page;
  probe?: { startedAt: number; isReported: boolean };
}

export function createDiagnostics({ desktop, clock, logDir, surroundings }: DiagnosticsParts) {
  const { app, windows, power, dialog } = desktop;
  const log = openDiagnosticLog({ folder: logDir, clock });
  const pages = new Map<number, Watched>();
  const seenWindows = new Set<number>();
  let isAsleep = false;
  let lastTick = clock.now();
  let lastHeartbeat = clock.now();
  let stopTicking: CancelTimer | undefined;

  function snapshot(reason: string): void {
    const list = windows.all().flatMap((window) => attempt(() => windowFacts(window)) ?? []);
    log.write("snapshot", { reason, windows: list, ...attempt(surroundings), sleeping: isAsleep });
  }

  function watchPage(page: Page): void {
    const watched: Watched = { page };
    pages.set(page.id, watched);
    const about = { id: page.id, surface: page.isAppPage ? page.kind : "external-or-empty" };
    const note = (event: string) => log.write(`contents-${event}`, about);
    const noteState = (event: string) => () => {
      note(event);
      snapshot(event);
    };
    log.write("contents-created", { id: page.id });
    page.onFocus(noteState("focus"));
    page.onBlur(noteState("blur"));
    page.onUnresponsive(noteState("unresponsive"));
    page.onGone(noteState("render-process-gone"));
    page.onBridgeError(() => note("preload-error"));
    page.onLoadStart(() => {
      note("did-start-loading");
      watched.probe = undefined;
    });
    page.onLoaded(() => note("did-finish-load"));
    page.onDestroyed(() => {
      note("destroyed");
      pages.delete(page.id);
    });
  }

  function watchWindow(window: AppWindow): void {
    seenWindows.add(window.id);
    const note = (event: string) => () => {
      log.write(`window-${event}`, { id: window.id });
      snapshot(event);
    };
    window.onShow(note("show"));
    window.onHide(note("hide"));
    window.onFocus(note("focus"));
    window.onBlur(note("blur"));
    window.onMinimize(note("minimize"));
    window.onRestore(note("restore"));
    window.onFullScreenChange((on) => note(on ? "enter-full-screen" : "leave-full-screen")());
    window.onClosed(note("closed"));
  }

  /** Asks a page how it is. Only for pages in use: waking the others for this would cost power all day. */
  async function probe(watched: Watched): Promise<void> {
    const startedAt = clock.now();
    const own = { startedAt, isReported: false };
    watched.probe = own;
    const answer = await watched.page.run(PAGE_PROBE).catch(() => null);
    // The page began to load again meanwhile.
    if (watched.probe !== own) return;
    watched.probe = undefined;
    const { id, kind } = watched.page;
    if (answer === null) log.write("probe-failed", { id });
    else
      log.write("input-sample", {
        id,
        surface: kind,
        renderer: fieldsOf(answer),
        elapsedMs: clock.now() - startedAt,
      });
  }

  function tick(): void {
    const now = clock.now();
    const lagMs = Math.round(now - lastTick - TICK_MS);
    lastTick = now;
    if (!isAsleep && lagMs > LATE_MS) log.write("main-loop-delay", { lagMs });
    const shown = new Set(windows.all().flatMap((window) => (window.isFocused() ? window.views() : [])));
    // While the user is in another app, nothing to tell would be worth waking the disk.
    if (shown.size > 0 && now - lastHeartbeat >= HEARTBEAT_MS) {
      lastHeartbeat = now;
      snapshot("heartbeat");
    }
    for (const window of windows.all()) if (!seenWindows.has(window.id)) watchWindow(window);
    for (const watched of pages.values()) {
      const { page, probe: running } = watched;
      if (running && !running.isReported && now - running.startedAt > STALLED_MS) {
        running.isReported = true;
        log.write("renderer-probe-stalled", { id: page.id, ageMs: now - running.startedAt });
        snapshot("renderer-probe-stalled");
      }
      if (!running && page.isAppPage && shown.has(page) && !page.isCrashed() && !page.isLoading())
        void probe(watched);
    }
  }

  log.write("start", { version: app.version });
  app.onPageCreated(watchPage);

  return {
    start(): void {
      for (const event of ["suspend", "resume", "lock-screen", "unlock-screen"] as const)
        power.on(event, () => {
          if (event === "suspend") isAsleep = true;
          if (event === "resume") {
            isAsleep = false;
            lastTick = clock.now();
          }
          snapshot(event);
        });
      dialog.onChange((kind, isOpen) => {
        const event = isOpen ? "dialog-open" : "dialog-close";
        log.write(event, { kind });
        snapshot(event);
      });
      app.onActivate(() => snapshot("activate"));
      app.onChildGone(() => snapshot("child-process-gone"));
      snapshot("ready");
      lastTick = clock.now();
      stopTicking = clock.every(TICK_MS, tick);
    },
    stop(): Promise<void> {
      stopTicking?.();
      log.write("stop");
      return log.close();
    },
  };
}

function windowFacts(window: AppWindow): Fields {
  return {
    id: window.id,
    visible: window.isVisible(),
    focused: window.isFocused(),
    minimized: window.isMinimized(),
    fullScreen: window.isFullScreen(),
    bounds: window.getBounds(),
    views: window.views().map(({ id }) => id),
  };
}
