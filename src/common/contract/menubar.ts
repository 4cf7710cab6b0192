import type { Answer } from "./answers.ts";
import { bridgeObject, lasting, push, request, signal } from "./operations.ts";
import type { AgentUsageSummary, SignedInLogin, UsageLogin } from "./records/usage.ts";

/** Where the tray icon is: over or under the popover, and how far from its left edge. */
export interface PopoverAnchor {
  side: "top" | "bottom";
  x: number;
}

export const zpMenu = bridgeObject("zpMenu", ["menubar"], {
  usageSummary: request<
    [payload: { repoPaths: string[]; login?: UsageLogin }],
    Answer<{ summary: AgentUsageSummary; logins: SignedInLogin[] }>
  >(),
  onOpen: lasting(push<PopoverAnchor>()),
  onUsageChanged: lasting(signal()),
  /** False while the app quits. */
  openDashboard: request<[], boolean>(),
  setup: request<[], void>(),
  quit: request<[], void>(),
});
