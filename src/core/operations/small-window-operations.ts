/** What the menu-bar popover, the "Meeting detected" card and the critical-battery popup ask for. */

import type { PageRegistry } from "../../base/page-registry.ts";
import type { Answer } from "../../contract/answers.ts";
import type { DashboardView } from "../../contract/records/app.ts";
import type { BackendRefusal, BackendResult, MeetingSighting } from "../../contract/records/backend.ts";
import { zpCriticalBattery } from "../../contract/zp-critical-battery.ts";
import { zpMeetingPill } from "../../contract/zp-meeting-pill.ts";
import { zpMenu } from "../../contract/zp-menu.ts";

export interface PopoverParts {
  hide(): void;
  /** Shows sign-in or onboarding instead where the person is not that far. False while the app quits. */
  openDashboard(
    view: DashboardView,
    how: { force: boolean; userAsked: boolean; reason: string },
  ): Promise<boolean>;
  /** May ask the person first. */
  quit(): void;
  reportError(source: string, error: unknown): void;
}

export function registerPopoverOperations(registry: PageRegistry, popover: PopoverParts): void {
  const open = async (view: DashboardView, reason: string) => {
    popover.hide();
    try {
      return await popover.openDashboard(view, { force: true, userAsked: true, reason });
    } catch (error) {
      popover.reportError("menubar.open", error);
      return false;
    }
  };

  registry.handle(zpMenu.members.openDashboard, () => open("today", "menubar-open-dashboard"));
  registry.handle(zpMenu.members.setup, () => void open("settings", "menubar-setup"));
  registry.handle(zpMenu.members.quit, () => popover.quit());
}

export interface MeetingPromptParts {
  /** The call that the card on screen offers to record. */
  pending(): Pick<MeetingSighting, "id" | "label" | "mic_key"> | null;
  /** Notes the time, so that this call is not offered again for a while. */
  startCooldown(callId: string): void;
  /** Takes the card off the screen and forgets the pending call. */
  hide(): void;
  /** Never rejects. */
  backendRequest(method: string, path: string, body: unknown, timeoutMs: number): Promise<BackendResult>;
}

export function registerMeetingPromptOperations(registry: PageRegistry, prompt: MeetingPromptParts): void {
  registry.handle(zpMeetingPill.members.start, async (): Promise<Answer> => {
    const call = prompt.pending();
    if (!call) return { ok: false, error: "This meeting is no longer available." };
    if (call.id) prompt.startCooldown(call.id);

    const recording = {
      title: call.label,
      source: "detected",
      call_id: call.id,
      // Tells the backend which app holds the microphone, so the recording stops the moment the call hangs up.
      mic_key: call.mic_key ?? null,
    };
    const result = await prompt.backendRequest("POST", "/api/meetings/recordings/start", recording, 15_000);
    if (result.status < 200 || result.status > 299) {
      const detail = (result.data as BackendRefusal | undefined)?.detail;
      return { ok: false, error: detail || result.error || "Could not start recording." };
    }
    prompt.hide();
    return { ok: true };
  });

  registry.handle(zpMeetingPill.members.expire, () => {
    prompt.hide();
    return { ok: true };
  });

  registry.handle(zpMeetingPill.members.dismiss, () => {
    const call = prompt.pending();
    if (call?.id) prompt.startCooldown(call.id);
    // The backend then offers no call of any app for the rest of this stretch of calling.
    void prompt.backendRequest("POST", "/api/meetings/detection/decline", null, 1_500);
    prompt.hide();
    return { ok: true };
  });
}

export interface CriticalBatteryParts {
  /** The last percentage reported, null when there was none. */
  percentage(): number | null;
  hide(): void;
  /** The popup comes back only below this percentage. */
  keepAwayAt(percentage: number): void;
}

export function registerCriticalBatteryOperations(
  registry: PageRegistry,
  battery: CriticalBatteryParts,
): void {
  registry.handle(zpCriticalBattery.members.dismiss, () => {
    battery.hide();
    battery.keepAwayAt(battery.percentage() ?? 0);
    return { ok: true };
  });
}
