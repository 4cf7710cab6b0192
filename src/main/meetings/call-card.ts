/** The card "Meeting detected": when a call starts, it offers once to take notes. */

import { type MeetingPrompt, zpMeetingPill } from "../../common/contract/meeting-pill.ts";
import type { MeetingSighting } from "../../common/contract/records/backend.ts";
import { SMALL_WINDOWS } from "../../common/contract/small-windows.ts";
import type { Display, Rect } from "../../platform/desktop.ts";
import type { Backend } from "../backend/index.ts";
import type { CancelTimer } from "../base/clock.ts";
import { activeDisplay } from "../base/displays.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { registerMeetingPromptOperations } from "./meeting-prompt-operations.ts";

const PROMPT_MS = 15_000;
/** Hides the card if its page never tells that the countdown has ended. */
const SAFETY_MS = 60_000;
const COOLDOWN_MS = 60_000;
const MARGIN_RIGHT = 4;
const MARGIN_TOP = 2;

export interface CallCard {
  /** Shows the card, unless a meeting is being recorded or the call was dealt with just now. */
  offer(sighting: MeetingSighting): Promise<void>;
  /** Called when a meeting event has come in for that call. */
  callHandled(callId: string | undefined): void;
  hide(): void;
  registerOperations(registry: PageRegistry): void;
}

type CardHost = Pick<Host, "analytics" | "clock" | "desktop" | "mainWindow" | "pages" | "smallWindow">;

export function createCallCard(
  host: CardHost,
  backend: Pick<Backend, "activity" | "backendRequest">,
): CallCard {
  const { analytics, clock, desktop, pages } = host;
  const { members } = zpMeetingPill;
  /** When each call was last dealt with, by its id. */
  const cooldowns = new Map<string, number>();
  let pending: MeetingSighting | null = null;
  let state: MeetingPrompt | null = null;
  let cancelSafety: CancelTimer | undefined;

  const card = host.smallWindow("meeting-pill", ({ page }) => page.onLoaded(sendState));

  function sendState(): void {
    const page = card.current()?.page;
    if (page && state) pages.pushTo(page, members.onState, state);
  }

  function isCoolingDown(callId: string): boolean {
    for (const [id, at] of cooldowns) if (clock.steady() - at >= COOLDOWN_MS) cooldowns.delete(id);
    return cooldowns.has(callId);
  }

  async function offer(sighting: MeetingSighting): Promise<void> {
    if (backend.activity().meetingRecordingId !== null || isCoolingDown(sighting.id)) return;
    pending = sighting;
    const subtitle = sighting.app || sighting.label || "Call in progress";
    state = {
      mode: "detected",
      title: "Meeting detected",
      subtitle,
      durationMs: PROMPT_MS,
      shownAt: clock.now(),
    };
    cancelSafety?.();
    cancelSafety = clock.after(SAFETY_MS, hide);

    const [canShow, display] = await Promise.all([desktop.windows.canShowPanels(), displayOf(sighting)]);
    // Meanwhile the recording may have begun, or another call been seen.
    if (pending !== sighting) return;
    if (canShow) {
      card.ensure();
      sendState();
      card.show(placeOn(display));
      return;
    }
    // A click on a notification is easily made by mistake, and must not open the microphone.
    const open = () => void host.mainWindow.openDashboard("meetings", { userAsked: true, reason: "call" });
    desktop.notifications.show(
      { title: state.title, body: `${subtitle}. Open Meetings to take notes.`, silent: true },
      open,
    );
  }

  /** The display with the call, which need not be the one with the pointer. */
  async function displayOf({ bounds }: MeetingSighting): Promise<Display> {
    const frame = frameOf(bounds);
    try {
      if (frame) return desktop.screen.matching(frame);
    } catch {
      // The pointer's display is the next best.
    }
    return activeDisplay(desktop.screen);
  }

  function hide(): void {
    cancelSafety?.();
    cancelSafety = undefined;
    pending = null;
    state = null;
    card.release();
  }

  const startCooldown = (callId: string) => void cooldowns.set(callId, clock.steady());

  return {
    offer,
    hide,
    callHandled(callId) {
      if (callId) startCooldown(callId);
      hide();
    },
    registerOperations: (registry) =>
      registerMeetingPromptOperations(registry, {
        pending: () => pending,
        startCooldown,
        hide,
        backendRequest: backend.backendRequest,
        decided: (decision) =>
          analytics.track("meeting_record_prompt_decided", { decision, entry_point: "overlay" }),
      }),
  };
}

/** The corner of the agents' cards. */
function placeOn({ workArea }: Display): Rect {
  const { width, height } = SMALL_WINDOWS["meeting-pill"];
  return {
    x: Math.round(workArea.x + workArea.width - width - MARGIN_RIGHT),
    y: Math.round(workArea.y + MARGIN_TOP),
    width,
    height,
  };
}

function frameOf(bounds: MeetingSighting["bounds"]): Rect | null {
  if (!Array.isArray(bounds) || bounds.length !== 4 || !bounds.every(Number.isFinite)) return null;
  const [x, y, width, height] = bounds.map(Math.round) as [number, number, number, number];
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}
