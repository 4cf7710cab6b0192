import type { Done } from "./answers.ts";
import { bridgeObject, lasting, push, request } from "./operations.ts";

/** The offer to record a call. */
export interface MeetingPrompt {
  mode: "detected";
  title: string;
  subtitle: string;
  durationMs: number;
  shownAt: number;
}

export const zpMeetingPill = bridgeObject("zpMeetingPill", ["meeting-pill"], {
  onState: lasting(push<MeetingPrompt>()),
  start: request<[], Done>(),
  /** The offer ran out unanswered, so the call may be offered again. */
  expire: request<[], { ok: true }>(),
  dismiss: request<[], { ok: true }>(),
});
