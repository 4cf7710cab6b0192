import type { PageEvent } from "../../common/rules/analytics/page-events.ts";

const FLOW = { flow_version: 2 };

/** Returns the function that hears of each screen shown, and counts the way through the wizard. */
export function createStepAnalytics(): (name: string, position: number) => void {
  let last: { name: string; position: number; shownAt: number } | null = null;

  return (name, position) => {
    if (last?.name === name) return;
    if (!last) track("onboarding_started", { ...FLOW, entry_point: "onboarding" });
    if (last && position > last.position) {
      track("onboarding_step_completed", {
        ...FLOW,
        step: last.name,
        duration_ms: Date.now() - last.shownAt,
      });
    }
    last = { name, position, shownAt: Date.now() };
    track("onboarding_step_viewed", { ...FLOW, step: name, step_index: position });
  };
}

export function track(name: PageEvent, props: Record<string, unknown>): void {
  window.zp.track(name, props).catch(() => {});
}
