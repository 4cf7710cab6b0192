/**
 * The two windows of a dictation: the pill, and over it the box with the words as they are heard. The pill's page
 * decides when it wants to be seen and how large it is. Where it goes, and whether it may, is decided here.
 */

import { zpBackend } from "../../../common/contract/backend.ts";
import { pallmoor } from "../../../common/contract/overlay.ts";
import type { BackendEvent, DictationState } from "../../../common/contract/records/backend.ts";
import { zenpodTranscript } from "../../../common/contract/transcript.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { Display, Rect } from "../../../platform/desktop.ts";
import type { CancelTimer } from "../../base/clock.ts";
import { activeDisplay } from "../../base/displays.ts";
import type { Host } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { createChangeLog } from "../focus-trace.ts";
import { showsAnimation } from "./animation-switch.ts";
import {
  bottomCenterBounds,
  type DictationPlacement,
  displayOf,
  type FocusReading,
  pillBounds,
  pillSize,
  placeDictation,
  readFocusEvent,
  USUAL_PILL,
} from "./placement.ts";

const MAX_WORDS_CHARS = 12_000;
/** The system sends several events while it settles the displays' places. */
const DISPLAY_SETTLE_MS = 150;
/** Displays may tell their last place only a while after the computer woke. */
const WAKE_SETTLE_MS = 350;
const SECOND_LOOK_MS = 1500;
/** The gap between the hidden pill's window and the edge of the screen. */
const WAITING_GAP = 2;

export interface DictationSurfaces {
  /** Takes the events of whatever dictates: the backend program, or a road that makes the same events. */
  hear(event: BackendEvent): void;
  /** Loads both pages ahead, which takes a second or more, so that the first word doesn't wait for them. */
  prepare(): void;
  /** Called when the choice, the gate or a preference may have changed. */
  sync(): void;
  /** While the message box is dictated into, both windows show whatever Settings say. Its frame picks the screen. */
  dictateIntoApp(frame: Rect | null): void;
  endDictationIntoApp(): void;
  isDictatingIntoApp(): boolean;
  setBatteryLow(isLow: boolean): void;
  /** The computer sleeps or is locked. */
  hide(): void;
  recover(reason: string): void;
  registerOperations(registry: PageRegistry): void;
}

export interface SurfaceParts {
  /** The windows exist only for somebody who has chosen dictation. */
  isChosen(): boolean;
  mayShow(): boolean;
  gateText(): string;
  /** For a pill's page that has just loaded. */
  current(): BackendEvent;
  pillPressed(): void;
}

type SurfaceHost = Pick<
  Host,
  "clock" | "desktop" | "errors" | "log" | "mainWindow" | "pages" | "settings" | "smallWindow"
>;

export function createDictationSurfaces(host: SurfaceHost, parts: SurfaceParts): DictationSurfaces {
  const { clock, desktop, log, pages, settings } = host;
  const { screen } = desktop;
  const logChange = createChangeLog(log);
  const report = (error: unknown) => host.errors.reportError("dictation-surfaces", error);
  let state: DictationState = "idle";
  let focus: FocusReading | null = null;
  let intoApp: { frame: Rect | null } | null = null;
  let size = pillSize(null);
  let place: (DictationPlacement & Pick<Display, "workArea">) | null = null;
  let words = "";
  let isBatteryLow = false;
  let wantsPill = false;
  let isPrepared = false;
  let cancelSettling: CancelTimer | undefined;
  let cancelSecondLook: CancelTimer | undefined;
  let requests = { visible: 0, size: 0 };

  const pill = host.smallWindow("overlay", ({ window, page }) => {
    window.setBounds(bottomCenterBounds(screen.primary().workArea, USUAL_PILL, WAITING_GAP) ?? {});
    page.onLoaded(() => {
      pages.pushTo(page, zpBackend.members.onEvent, parts.current());
      // The page may load, or load again, in the middle of a dictation.
      if (state !== "idle") pages.pushTo(page, zpBackend.members.onEvent, { type: "state", state });
      pages.pushTo(page, pallmoor.members.onBatteryWarning, { active: isBatteryLow });
      sendPreferences();
    });
  });
  const box = host.smallWindow("transcript", ({ page }) => page.onLoaded(sendWords));

  // ------------------------------------------------------------------------------------------------------ where

  async function placeOn(): Promise<Display> {
    const frames = intoApp ? [intoApp.frame] : [focus?.field, focus?.window];
    for (const frame of frames) {
      const display = frame && displayOf(frame, screen);
      if (display) return display;
    }
    return activeDisplay(screen);
  }

  async function placeSurfaces(reason: string): Promise<void> {
    const { id, workArea } = await placeOn();
    place = { ...placeDictation(workArea), workArea };
    moveWindows();
    const { x, y } = place.pill;
    log(`[pill] placed display=${id} pill=${x},${y} state=${state} reason=${reason}`);
  }

  /**
   * Moves both windows to their places. The pill's goes by its centre: by its bounds it would be half a point
   * off after each new size.
   */
  function moveWindows(): void {
    if (!place) return;
    pill.current()?.window.setBounds(pillBounds(place.pill, size, place.workArea));
    box.current()?.window.setBounds(place.box);
  }

  function placeAnew(reason: string): void {
    placeSurfaces(reason).catch(report);
  }

  function settle(afterMs: number, act: () => void): void {
    cancelSettling?.();
    cancelSettling = clock.after(afterMs, act);
  }

  // ---------------------------------------------------------------------------------------------------- whether

  const showsPill = () => intoApp !== null || showsAnimation(settings);
  const showsWords = () => intoApp !== null || (showsAnimation(settings) && settings.isOn("liveTranscript"));

  async function showPill(): Promise<void> {
    await placeSurfaces("show");
    // The page may have changed its mind, and the gate may have closed.
    if (wantsPill && refusal() === null) pill.show();
  }

  function refusal(): string | null {
    if (!parts.mayShow()) return `blocked-by-gate ${parts.gateText()}`;
    return showsPill() ? null : "blocked-by-prefs";
  }

  function pillWanted(wanted: boolean): void {
    wantsPill = wanted;
    const refused = wanted ? refusal() : null;
    const outcome = refused ?? (wanted === pill.isShown() ? "unchanged" : wanted ? "shown" : "hidden");
    logChange("visible", outcome, `[pill] show request want=${+wanted} -> ${outcome} state=${state}`);
    if (!wanted || refused) hide();
    else if (!pill.isShown()) showPill().catch(report);
  }

  function hide(): void {
    pill.hide();
    box.hide();
  }

  function syncWords(): void {
    if (!words || !parts.mayShow() || !showsWords()) box.hide();
    else if (!box.isShown()) box.show(place?.box);
  }

  function sync(): void {
    if (!parts.isChosen()) {
      words = "";
      wantsPill = false;
      pill.release();
      box.release();
      return;
    }
    if (isPrepared) makeWindows().catch(report);
    sendPreferences();
    if (!parts.mayShow()) hide();
    else {
      if (wantsPill) pillWanted(true);
      syncWords();
    }
  }

  async function makeWindows(): Promise<void> {
    await desktop.app.whenReady();
    if (!(await desktop.windows.canShowPanels()) || !parts.isChosen()) return;
    pill.ensure();
    box.ensure();
  }

  function prepare(): void {
    isPrepared = true;
    sync();
  }

  // ----------------------------------------------------------------------------------------------- what they hear

  function sendPreferences(): void {
    const page = pill.current()?.page;
    if (!page) return;
    pages.pushTo(page, pallmoor.members.onLiveTranscript, showsWords());
    pages.pushTo(page, pallmoor.members.onOverlayPrefs, { showWaveform: showsPill() });
  }

  function sendWords(): void {
    const page = box.current()?.page;
    if (page) pages.pushTo(page, zenpodTranscript.members.onUpdate, { text: words, placement: "above" });
  }

  function setState(next: DictationState): void {
    // Also if the state is the same as before: a dictation may have ended before its start was heard of.
    if (next === "idle" || next === "model_loading") endDictationIntoApp();
    if (next === state) return;
    const begins = state === "idle";
    state = next;
    if (!begins) return;
    requests = { visible: 0, size: 0 };
    log(`[pill] at-key ${snapshot()}`);
    cancelSecondLook?.();
    cancelSecondLook = clock.after(SECOND_LOOK_MS, () => {
      const { visible, size } = requests;
      log(`[pill] +${SECOND_LOOK_MS}ms ${snapshot()} pageRequests(visible=${visible} size=${size})`);
    });
    if (!isPrepared) prepare();
    placeAnew("key");
  }

  function snapshot(): string {
    const window = pill.current()?.window;
    if (!window) return `pill=none ${parts.gateText()} state=${state}`;
    const { x, y, width, height } = window.getBounds();
    const shown = `visible=${+window.isVisible()} bounds=${x},${y},${width}x${height}`;
    return `${shown} displays=${screen.all().length} prefs(wave=${+showsPill()}) ${parts.gateText()} state=${state}`;
  }

  function endDictationIntoApp(): void {
    if (!intoApp) return;
    intoApp = null;
    sendPreferences();
    syncWords();
  }

  screen.onChange(() =>
    settle(DISPLAY_SETTLE_MS, () => {
      if (pill.isShown()) placeAnew("display-change");
    }),
  );

  return {
    hear(event) {
      switch (event.type) {
        case "state":
          return setState(event.state);
        case "focus_rect":
          focus = readFocusEvent(event) ?? focus;
          // The words go to the field that has the focus when the key is let go.
          if (state === "recording" || state === "locked") placeAnew("focus-moved");
          return;
        case "dictation":
        case "error":
          return endDictationIntoApp();
        case "backend_offline":
        case "backend_recovering":
        case "backend_starting":
          // Nobody is left to say that the dictation has ended.
          return setState("idle");
      }
    },
    prepare,
    sync,
    dictateIntoApp(frame) {
      intoApp = { frame };
      sendPreferences();
    },
    endDictationIntoApp,
    isDictatingIntoApp: () => intoApp !== null,
    setBatteryLow(isLow) {
      isBatteryLow = isLow;
      const page = pill.current()?.page;
      if (page) pages.pushTo(page, pallmoor.members.onBatteryWarning, { active: isLow });
    },
    hide,
    recover(reason) {
      if (!parts.isChosen()) return;
      log(`[pill] recover reason=${reason} ${snapshot()}`);
      const page = pill.current()?.page;
      if (page) pages.pushTo(page, zpBackend.members.onEvent, parts.current());
      settle(WAKE_SETTLE_MS, () => {
        placeAnew("wake");
        sync();
      });
    },

    registerOperations(registry) {
      const { members } = pallmoor;
      registry.onNotice(members.overlaySetVisible, (_, visible) => {
        requests.visible++;
        pillWanted(visible === true);
      });
      registry.onNotice(members.overlaySetSize, (_, asked) => {
        requests.size++;
        size = pillSize(asked);
        moveWindows();
      });
      registry.onNotice(members.overlaySetTranscript, (_, text) => {
        words = textOf(text).slice(0, MAX_WORDS_CHARS);
        sendWords();
        syncWords();
      });
      registry.onNotice(members.overlayPressStamp, parts.pillPressed);
    },
  };
}
