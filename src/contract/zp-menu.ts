/*
 * Declares what the menubar page may ask for and the signals it can hear: a usage summary for
 * given repo paths, optionally for one login, and three requests without arguments.
 */
import type { Answer } from "./answers.ts";
import { bridgeObject, lasting, request, signal } from "./operations.ts";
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
