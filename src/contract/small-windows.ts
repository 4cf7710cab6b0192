/*
 * Declares three bridge objects, one each for the menubar, meeting-pill and critical-battery
 * pages, and the types that cross them. A request takes arguments and has an answer type, a push
 * carries a payload, and a signal carries none. Nothing here carries the operations out.
 */
import type { Answer, Done } from "./answers.ts";
import { bridgeObject, lasting, push, request, signal } from "./operations.ts";
import type { AgentUsageSummary, SignedInLogin, UsageLogin } from "./records/usage.ts";

export const zpMenu = bridgeObject("zpMenu", ["menubar"], {
  usageSummary: request<
    [payload: { repoPaths: string[]; login?: UsageLogin }],
    Answer<{ summary: AgentUsageSummary; logins: SignedInLogin[] }>
  >(),
  onUsageChanged: lasting(signal()),
  /** False while the app quits. */
  openDashboard: request<[], boolean>(),
  setup: request<[], void>(),
  quit: request<[], void>(),
});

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

/**
 * The percentage may be null, so whoever shows the warning must be able to do so without a number.
 */
export const zpCriticalBattery = bridgeObject("zpCriticalBattery", ["critical-battery"], {
  onState: lasting(push<{ percentage: number | null }>()),
  dismiss: request<[], { ok: true }>(),
});
