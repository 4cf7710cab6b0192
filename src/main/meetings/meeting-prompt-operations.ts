/** What the "Meeting detected" card asks for. */

import type { Answer } from "../../common/contract/answers.ts";
import { zpMeetingPill } from "../../common/contract/meeting-pill.ts";
import type {
  BackendRefusal,
  BackendResult,
  MeetingSighting,
} from "../../common/contract/records/backend.ts";
import type { PageRegistry } from "../base/page-registry.ts";

export interface MeetingPromptParts {
  /** The call that the card on screen offers to record. */
  pending(): Pick<MeetingSighting, "id" | "label" | "mic_key"> | null;
  /** Notes the time, so that this call is not offered again for a while. */
  startCooldown(callId: string): void;
  /** Takes the card off the screen and forgets the pending call. */
  hide(): void;
  /** Counts the user's decision for analytics. */
  decided(decision: "accept" | "dismiss"): void;
  /** Never rejects. */
  backendRequest(method: string, path: string, body: unknown, timeoutMs: number): Promise<BackendResult>;
}

export function registerMeetingPromptOperations(registry: PageRegistry, prompt: MeetingPromptParts): void {
  registry.handle(zpMeetingPill.members.start, async (): Promise<Answer> => {
    const call = prompt.pending();
    if (!call) return { ok: false, error: "This meeting is no longer available." };
    if (call.id) prompt.startCooldown(call.id);
    prompt.decided("accept");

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
      return { ok: false, error: detail || "Could not start recording." };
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
    prompt.decided("dismiss");
    // The backend then offers no call of any app for the rest of this stretch of calling.
    void prompt.backendRequest("POST", "/api/meetings/detection/decline", null, 1_500);
    prompt.hide();
    return { ok: true };
  });
}
